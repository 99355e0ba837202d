#!/usr/bin/python3
"""Compares the recurrent stage with NumPy in double precision: recurrent_judge.py PROBE"""

import subprocess
import sys

import numpy as np

cells, inputs, hidden, outputs, steps = 56, 128, 250, 234, 3
random = np.random.default_rng(1)


def weights(*shape):
    return random.normal(0, shape[-1] ** -0.5, shape).astype(np.float32)


gates = [(weights(hidden, inputs), weights(hidden, hidden), weights(hidden)) for _ in range(3)]
projection = weights(outputs, hidden)
picture = random.uniform(0, 3, (cells, inputs)).astype(np.float32)

request = b"".join(it.tobytes() for gate in gates for it in gate)
request += projection.tobytes() + picture.tobytes()
answer = subprocess.run(sys.argv[1:], input=request, stdout=subprocess.PIPE, check=True).stdout
answer = np.frombuffer(answer, np.float32)
assert len(answer) == cells * (steps * hidden + outputs)


def activation(gate, state):
    W, U, b = (it.astype(float) for it in gates[gate])
    return picture @ W.T + state @ U.T + b


def logistic(x):
    return 1 / (1 + np.exp(-x))


def largest_error(expected):
    global answer
    found, answer = answer[:expected.size], answer[expected.size:]
    return np.abs(found.reshape(expected.shape) - expected).max()


state, errors = np.zeros((cells, hidden)), []
for _ in range(steps):
    reset, update = logistic(activation(0, state)), logistic(activation(1, state))
    state = update * state + (1 - update) * np.tanh(activation(2, reset * state))
    errors.append(largest_error(state))
errors.append(largest_error(state @ projection.T.astype(float)))
print("largest errors:", *(f"{it:.1e}" for it in errors))
assert max(errors) < 1e-4
