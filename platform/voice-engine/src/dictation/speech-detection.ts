import { readFileSync } from "node:fs";
import { readWeights } from "./weights";

// The Silero model, worked out here: it is small enough to do without a library for neural networks.

const FRAME = 512;
/** Samples of the frame before that each frame begins with. */
const CONTEXT = 64;
const WINDOW = 256;
const HOP = 128;
const BANDS = WINDOW / 2 + 1;
const UNITS = 128;

/** Several channels side by side over time. */
interface Signal {
  readonly channels: number;
  readonly length: number;
  /** A channel after the other. */
  readonly values: Float32Array;
}

interface Layer {
  readonly weight: Float32Array;
  readonly bias: Float32Array;
  readonly stride: number;
}

const sigmoid = (value: number) => 1 / (1 + Math.exp(-value));

/** How loud each band of sound is in each window; the sound goes on mirrored after its end. */
function spectrum(samples: Float32Array, basis: Float32Array): Signal {
  const sound = new Float32Array(samples.length + CONTEXT);
  sound.set(samples);
  for (let index = 0; index < CONTEXT; index += 1)
    sound[samples.length + index] = samples[samples.length - 2 - index] ?? 0;
  const length = (sound.length - WINDOW) / HOP + 1;
  const values = new Float32Array(BANDS * length);
  const project = (row: number, start: number) => {
    let sum = 0;
    for (let index = 0; index < WINDOW; index += 1)
      sum += (basis[row * WINDOW + index] ?? 0) * (sound[start + index] ?? 0);
    return sum;
  };
  for (let band = 0; band < BANDS; band += 1)
    for (let at = 0; at < length; at += 1)
      values[band * length + at] = Math.hypot(project(band, at * HOP), project(BANDS + band, at * HOP));
  return { channels: BANDS, length, values };
}

/** A convolution over three neighbours; what is below zero counts as zero. */
function convolve({ channels, length, values }: Signal, { weight, bias, stride }: Layer): Signal {
  const nextLength = Math.floor((length - 1) / stride) + 1;
  const next = new Float32Array(bias.length * nextLength);
  for (let output = 0; output < bias.length; output += 1)
    for (let at = 0; at < nextLength; at += 1) {
      let sum = bias[output] ?? 0;
      for (let tap = 0; tap < 3; tap += 1) {
        const from = at * stride + tap - 1;
        if (from < 0 || from >= length) continue;
        for (let input = 0; input < channels; input += 1)
          sum += (weight[(output * channels + input) * 3 + tap] ?? 0) * (values[input * length + from] ?? 0);
      }
      next[output * nextLength + at] = Math.max(0, sum);
    }
  return { channels: bias.length, length: nextLength, values: next };
}

/** Tells how likely each frame of 512 samples holds speech. */
export function openSpeechDetection(path: string) {
  const weights = readWeights(readFileSync(path));
  const basis = weights("model.stft.forward_basis_buffer");
  const layers: readonly Layer[] = [1, 2, 2, 1].map((stride, index) => ({
    weight: weights(`model.encoder.${index}.reparam_conv.weight`),
    bias: weights(`model.encoder.${index}.reparam_conv.bias`),
    stride,
  }));
  const [inputWeight, ownWeight, inputBias, ownBias] = ["weight_ih", "weight_hh", "bias_ih", "bias_hh"].map(
    (name) => weights(`model.decoder.rnn.${name}`),
  ) as [Float32Array, Float32Array, Float32Array, Float32Array];
  const outputWeight = weights("model.decoder.decoder.2.weight");
  const [outputBias = 0] = weights("model.decoder.decoder.2.bias");

  const samples = new Float32Array(CONTEXT + FRAME);
  let output = new Float32Array(UNITS);
  let memory = new Float32Array(UNITS);

  /** One step of the model's memory (a long short-term memory cell). */
  function remember(input: Float32Array): void {
    const gate = (row: number) => {
      let sum = (inputBias[row] ?? 0) + (ownBias[row] ?? 0);
      for (let index = 0; index < UNITS; index += 1)
        sum +=
          (inputWeight[row * UNITS + index] ?? 0) * (input[index] ?? 0) +
          (ownWeight[row * UNITS + index] ?? 0) * (output[index] ?? 0);
      return sum;
    };
    const nextMemory = memory.map(
      (held, unit) =>
        sigmoid(gate(UNITS + unit)) * held + sigmoid(gate(unit)) * Math.tanh(gate(2 * UNITS + unit)),
    );
    output = nextMemory.map((held, unit) => sigmoid(gate(3 * UNITS + unit)) * Math.tanh(held));
    memory = nextMemory;
  }

  return {
    begin() {
      for (const held of [samples, output, memory]) held.fill(0);
    },
    feed(pcm: readonly number[]): number {
      samples.copyWithin(0, FRAME);
      samples.set(pcm, CONTEXT);
      remember(layers.reduce(convolve, spectrum(samples, basis)).values);
      const sum = output.reduce(
        (total, value, unit) => total + Math.max(0, value) * (outputWeight[unit] ?? 0),
        outputBias,
      );
      return sigmoid(sum);
    },
  };
}
