import { Builder, ByteBuffer, type Offset } from "flatbuffers";

/** How the values of a picture, 0 to 255, become those that a model was trained with. */
export interface Normalization {
  mean: number;
  deviation: number;
}

/** Places of fields in the tables of model files (TFL3). */
const MODEL = { version: 0, buffers: 4, metadata: 6, fieldCount: 8 };
const BUFFER = { data: 0, fieldCount: 1 };
const METADATA = { name: 0, buffer: 1, fieldCount: 2 };

/** Where the numbers of a model lie is told from the start of its file. */
const ALIGNMENT = 16;

/**
 * Writes into a model file how pictures are to be normalised, without which the vision engine refuses it. Offsets only
 * point forward, so the file stays as it is behind a new root and new lists.
 */
export function addNormalization(model: Uint8Array, normalization: Normalization): Uint8Array {
  const old = new ByteBuffer(model);
  const builder = new Builder(model.length + 1024);
  builder.startVector(1, model.length, ALIGNMENT);
  for (let index = model.length - 1; index >= 0; index--) builder.addInt8(model[index]);
  const modelStart = builder.offset();
  builder.endVector();
  const offsetOf = (position: number): Offset => modelStart - position;

  const root = old.readInt32(0);
  const fieldAt = (field: number): number => {
    const offset = old.__offset(root, 4 + 2 * field);
    return offset && root + offset;
  };
  const targetOf = (position: number): Offset => offsetOf(old.__indirect(position));
  const listOf = (field: number): Offset[] => {
    const offset = old.__offset(root, 4 + 2 * field);
    if (!offset) return [];
    const start = old.__vector(root + offset);
    return Array.from({ length: old.__vector_len(root + offset) }, (_, index) =>
      targetOf(start + 4 * index),
    );
  };

  const oldBuffers = listOf(MODEL.buffers);
  const data = builder.createByteVector(buildRecord(normalization));
  const buffer = buildTable(builder, BUFFER.fieldCount, () =>
    builder.addFieldOffset(BUFFER.data, data, 0),
  );
  const name = builder.createString("TFLITE_METADATA");
  const entry = buildTable(builder, METADATA.fieldCount, () => {
    builder.addFieldOffset(METADATA.name, name, 0);
    builder.addFieldInt32(METADATA.buffer, oldBuffers.length, 0);
  });
  const lists = new Map([
    [MODEL.buffers, buildList(builder, [...oldBuffers, buffer])],
    [MODEL.metadata, buildList(builder, [...listOf(MODEL.metadata), entry])],
  ]);

  const newRoot = buildTable(builder, MODEL.fieldCount, () => {
    builder.addFieldInt32(MODEL.version, old.readInt32(fieldAt(MODEL.version)), 0);
    for (let field = MODEL.version + 1; field < MODEL.fieldCount; field++) {
      const position = fieldAt(field);
      const target = lists.get(field) ?? (position && targetOf(position));
      builder.addFieldOffset(field, target, 0);
    }
  });
  builder.finish(newRoot, "TFL3");
  return builder.asUint8Array();
}

/** One input, a picture, with one step before it: the normalisation. Numbers are places and kinds in the record M001. */
function buildRecord({ mean, deviation }: Normalization): Uint8Array {
  const builder = new Builder();
  const [means, deviations] = [mean, deviation].map((value) => {
    builder.startVector(4, 1, 4);
    builder.addFloat32(value);
    return builder.endVector();
  });
  const options = buildTable(builder, 2, () => {
    builder.addFieldOffset(0, means, 0);
    builder.addFieldOffset(1, deviations, 0);
  });
  const [NORMALIZATION, IMAGE] = [1, 2];
  const step = buildChoice(builder, NORMALIZATION, options);
  const picture = buildTable(builder, 2, () => builder.addFieldInt8(0, 1, 0));
  const content = buildChoice(builder, IMAGE, picture);
  const steps = buildList(builder, [step]);
  const input = buildTable(builder, 7, () => {
    builder.addFieldOffset(3, content, 0);
    builder.addFieldOffset(4, steps, 0);
  });
  const inputs = buildList(builder, [input]);
  const graph = buildTable(builder, 6, () => builder.addFieldOffset(2, inputs, 0));
  const graphs = buildList(builder, [graph]);
  const record = buildTable(builder, 8, () => builder.addFieldOffset(3, graphs, 0));
  builder.finish(record, "M001");
  return builder.asUint8Array();
}

function buildTable(builder: Builder, fieldCount: number, addFields: () => void): Offset {
  builder.startObject(fieldCount);
  addFields();
  return builder.endObject();
}

function buildChoice(builder: Builder, kind: number, value: Offset): Offset {
  return buildTable(builder, 2, () => {
    builder.addFieldInt8(0, kind, 0);
    builder.addFieldOffset(1, value, 0);
  });
}

function buildList(builder: Builder, entries: readonly Offset[]): Offset {
  builder.startVector(4, entries.length, 4);
  for (const entry of entries.toReversed()) builder.addOffset(entry);
  return builder.endVector();
}
