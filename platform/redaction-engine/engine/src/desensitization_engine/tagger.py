"""Marks people in Chinese text with jieba's small neural model: two layers that read in both directions, and a CRF."""

import os
from concurrent.futures import ThreadPoolExecutor

# Texts are read side by side instead.
os.environ["OPENBLAS_NUM_THREADS"] = "1"
import numpy  # noqa: E402

_WIDTH = 128
_LAYERS = 2
_BATCH = 64
_MAX_THREADS = 4
_FILE = "people.npz"
_INSIDE, _BEGIN = 1, 2


def write_tagger(source, folder):
    """Saves the model in the form in which it is used, from the files that come with jieba."""

    def entries(name):
        with open(os.path.join(source, name), encoding="utf-8") as file:
            return [line.rstrip("\n").split("\t") for line in file if line.count("\t") == 1]

    def load(name, *shape):
        # Each file begins with a header of its own length.
        content = numpy.fromfile(os.path.join(source, "model_baseline", name), "u1")
        return content[-4 * numpy.prod(shape) :].view("<f4").reshape(shape)

    characters = {character: int(number) for number, character in entries("word.dic")}
    numbers = numpy.full(0x10000, characters["OOV"], numpy.uint16)
    for character, number in characters.items():
        if len(character) == 1:
            numbers[ord(character)] = number
    tags = [tag for _, tag in sorted(entries("tag.dic"), key=lambda entry: int(entry[0]))]
    model = {
        "characters": numbers,
        "embedding": load("word_emb", max(characters.values()) + 1, _WIDTH),
        "emission": load("fc_4.w_0", 2 * _WIDTH, len(tags)),
        "emission_bias": load("fc_4.b_0", len(tags)),
        "transitions": load("crfw", len(tags) + 2, len(tags)),
        "people": numpy.array([{"PER-B": _BEGIN, "nr-B": _BEGIN, "PER-I": _INSIDE, "nr-I": _INSIDE}.get(tag, 0) for tag in tags]),
    }
    for layer in range(_LAYERS):
        inputs = _WIDTH if layer == 0 else 2 * _WIDTH
        # Forwards and backwards.
        pair = (2 * layer, 2 * layer + 1)
        cells = [numpy.split(load(f"gru_{number}.w_0", 3 * _WIDTH * _WIDTH), [2 * _WIDTH * _WIDTH]) for number in pair]
        biases = [load(f"fc_{number}.b_0", 3 * _WIDTH) + load(f"gru_{number}.b_0", 3 * _WIDTH) for number in pair]
        model |= {
            f"inputs_{layer}": numpy.stack([load(f"fc_{number}.w_0", inputs, 3 * _WIDTH) for number in pair]),
            f"bias_{layer}": numpy.stack(biases)[:, None],
            f"gates_{layer}": numpy.stack([gates.reshape(_WIDTH, -1) for gates, _ in cells]),
            f"candidate_{layer}": numpy.stack([candidate.reshape(_WIDTH, -1) for _, candidate in cells]),
        }
    numpy.savez(os.path.join(folder, _FILE), **model)


def _sigmoid(values):
    numpy.negative(values, out=values)
    numpy.exp(values, out=values)
    values += 1
    numpy.reciprocal(values, out=values)


def _spans(marks):
    start = None
    for position, mark in enumerate([*marks.tolist(), 0]):
        if start is not None and mark != _INSIDE:
            yield start, position
            start = None
        if mark == _BEGIN:
            start = position


class Tagger:
    def __init__(self, folder):
        with numpy.load(os.path.join(folder, _FILE)) as model:
            self._characters, self._embedding, self._people = model["characters"], model["embedding"], model["people"]
            self._emission = model["emission"], model["emission_bias"]
            self._start, self._end, self._transitions = numpy.split(model["transitions"], [1, 2])
            self._layers = [
                [model[f"{part}_{layer}"] for part in ("inputs", "bias", "gates", "candidate")] for layer in range(_LAYERS)
            ]

    def find_people(self, texts):
        """Gives for each text where names stand."""
        found = [[] for _ in texts]
        # The longest first, so that those still being read stand together.
        order = sorted((index for index, text in enumerate(texts) if text), key=lambda index: -len(texts[index]))
        batches = [order[start : start + _BATCH] for start in range(0, len(order), _BATCH)]

        def read(batch):
            with numpy.errstate(over="ignore"):
                for index, tags in zip(batch, self._read([texts[index] for index in batch])):
                    found[index] = list(_spans(self._people[tags]))

        if len(batches) < 2:
            for batch in batches:
                read(batch)
            return found
        with ThreadPoolExecutor(min(_MAX_THREADS, len(batches), os.cpu_count() or 1)) as threads:
            for _ in threads.map(read, batches):
                pass
        return found

    def _read(self, texts):
        """The likeliest tags of each text."""
        lengths = numpy.array([len(text) for text in texts])
        size, longest = len(texts), lengths[0]
        codes = numpy.frombuffer("".join(text.ljust(longest) for text in texts).encode("utf-32-le", "surrogatepass"), "<u4")
        characters = self._characters[numpy.minimum(codes, 0xFFFF)].reshape(size, longest).T

        # What each direction reads at each step. Backwards, every text begins at its own end.
        steps, columns = numpy.arange(longest)[:, None], numpy.arange(size)
        backwards = abs(lengths - 1 - steps)
        places = numpy.stack([steps * size + columns, backwards * size + columns])
        reading = (steps < lengths).sum(1).tolist()

        known, characters = numpy.unique(characters.reshape(-1), return_inverse=True)
        values, order = self._embedding[known], characters[places]
        for inputs, bias, *cell in self._layers:
            forwards, reverse = self._run(values @ inputs + bias, order, reading, *cell)
            values = numpy.concatenate([forwards, reverse[backwards, columns]], axis=2).reshape(-1, 2 * _WIDTH)
            order = places
        emission, bias = self._emission
        return self._decode((values @ emission + bias).reshape(longest, size, -1), lengths, reading)

    @staticmethod
    def _run(inputs, order, reading, gates, candidate):
        _, longest, size = order.shape
        states = numpy.zeros((2, longest, size, _WIDTH), numpy.float32)
        state = numpy.zeros((2, size, _WIDTH), numpy.float32)
        given = numpy.empty((2, size, 3 * _WIDTH), numpy.float32)
        for step, count in enumerate(reading):
            if count < state.shape[1]:
                state, given = numpy.ascontiguousarray(state[:, :count]), given[:, :count]
            for direction in range(2):
                # Unless it clips, numpy takes a copy first.
                numpy.take(inputs[direction], order[direction, step, :count], axis=0, out=given[direction], mode="clip")
            gate = state @ gates
            gate += given[:, :, : 2 * _WIDTH]
            _sigmoid(gate)
            new = (gate[:, :, _WIDTH:] * state) @ candidate
            new += given[:, :, 2 * _WIDTH :]
            # The hyperbolic tangent, which numpy has no fast way for.
            new *= 2
            _sigmoid(new)
            new *= 2
            new -= 1
            new -= state
            new *= gate[:, :, :_WIDTH]
            state += new
            states[:, step, :count] = state
        return states

    def _decode(self, scores, lengths, reading):
        longest, size, _ = scores.shape
        scores[0] += self._start
        for step in range(1, longest):
            count = reading[step]
            # With the tags before this one first, numpy compares many at a time.
            ways = scores[step - 1, :count].T[:, :, None] + self._transitions[:, None]
            scores[step, :count] += ways.max(0)
        tags = numpy.zeros((longest, size), numpy.intp)
        last = lengths - 1, numpy.arange(size)
        tags[last] = (scores[last] + self._end).argmax(1)
        for step in range(longest - 1, 0, -1):
            count = reading[step]
            tags[step - 1, :count] = (scores[step - 1, :count] + self._transitions.T[tags[step, :count]]).argmax(1)
        return [tags[:length, index] for index, length in enumerate(lengths)]
