/*
 * Converts the service's WebSocket frames to and from protobuf bytes by hand, without a schema.
 * `encodeFrame` and `decodeFrame` share the tag tables below, so a changed tag affects both
 * directions. Fields that the decoder doesn't know are skipped, and missing ones keep their
 * defaults.
 */
import protobuf from "protobufjs/minimal.js";

/** A message of the service's WebSocket. */
export interface Frame {
  readonly service: number;
  /** 0 controls the connection, 1 brings data. */
  readonly method: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly payload: Uint8Array;
}

/**
 * Each value is a complete tag, the field number times 8 plus the wire type: 42 is 5 × 8 + 2,
 * field 5 with a length prefix, and 32 is field 4 as a varint.
 */
const FIELD = { sequence: 8, log: 16, service: 24, method: 32, header: 42, payload: 66 } as const;
const TEXT = { key: 10, value: 18 } as const;

export function encodeFrame({ service, method, headers, payload }: Frame): Uint8Array {
  const writer = protobuf.Writer.create();
  writer.uint32(FIELD.sequence).uint64(0).uint32(FIELD.log).uint64(0);
  writer.uint32(FIELD.service).int32(service).uint32(FIELD.method).int32(method);
  for (const [key, value] of Object.entries(headers)) {
    // `fork` and `ldelim` wrap each pair in a nested message with its length in front.
    writer.uint32(FIELD.header).fork().uint32(TEXT.key).string(key).uint32(TEXT.value).string(value).ldelim();
  }
  return writer.uint32(FIELD.payload).bytes(payload).finish();
}

function decodeHeader(bytes: Uint8Array): [string, string] {
  const reader = protobuf.Reader.create(bytes);
  const texts = { [TEXT.key]: "", [TEXT.value]: "" } as Record<number, string>;
  while (reader.pos < reader.len) texts[reader.uint32()] = reader.string();
  return [texts[TEXT.key] ?? "", texts[TEXT.value] ?? ""];
}

export function decodeFrame(bytes: Uint8Array): Frame {
  const reader = protobuf.Reader.create(bytes);
  const headers: Record<string, string> = {};
  let [service, method, payload] = [0, 0, new Uint8Array()];
  while (reader.pos < reader.len) {
    // The low three bits are the wire type, from which `skipType` knows how far to move.
    const tag = reader.uint32();
    if (tag === FIELD.service) service = reader.int32();
    else if (tag === FIELD.method) method = reader.int32();
    else if (tag === FIELD.payload) payload = new Uint8Array(reader.bytes());
    else if (tag === FIELD.header) {
      const [key, value] = decodeHeader(reader.bytes());
      headers[key] = value;
    } else reader.skipType(tag & 7);
  }
  return { service, method, headers, payload };
}
