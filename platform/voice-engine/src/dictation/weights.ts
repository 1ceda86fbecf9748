// Reads the named weights out of a model in the ONNX format, which is a protocol buffer.

const MODEL_GRAPH = 7;
const GRAPH_WEIGHT = 5;
const TENSOR_NAME = 8;
const TENSOR_BYTES = 9;

/** The fields of a message that hold bytes, each with its number; numbers are passed over. */
function* bytesIn(message: Buffer): Generator<readonly [field: number, bytes: Buffer]> {
  let at = 0;
  const number = () => {
    let value = 0;
    for (let unit = 1; ; unit *= 128) {
      const byte = message.readUInt8(at++);
      value += (byte % 128) * unit;
      if (byte < 128) return value;
    }
  };
  while (at < message.length) {
    const tag = number();
    const kind = tag % 8;
    if (kind === 0) number();
    else if (kind === 2) {
      const length = number();
      yield [Math.floor(tag / 8), message.subarray(at, at + length)];
      at += length;
    } else at += kind === 1 ? 8 : 4;
  }
}

type Weights = (name: string) => Float32Array;

export function readWeights(model: Buffer): Weights {
  const weights = new Map<string, Float32Array>();
  for (const [part, graph] of bytesIn(model)) {
    if (part !== MODEL_GRAPH) continue;
    for (const [field, tensor] of bytesIn(graph)) {
      if (field !== GRAPH_WEIGHT) continue;
      const fields = new Map(bytesIn(tensor));
      // A copy starts where four-byte numbers may start.
      const bytes = Uint8Array.from(fields.get(TENSOR_BYTES) ?? []);
      weights.set(String(fields.get(TENSOR_NAME)), new Float32Array(bytes.buffer));
    }
  }
  return (name) => {
    const found = weights.get(name);
    if (!found) throw new Error(`The model has no ${name}`);
    return found;
  };
}
