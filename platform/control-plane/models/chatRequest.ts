import { requestedModel } from "@corvane/client-sdk/agentRuntime/modelGateway.ts";
import { isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { ApiError } from "../module.ts";

const opening = (model: string) => Buffer.from(`{"model":${JSON.stringify(model)}`);

function modelOf(content: Buffer): string {
  try {
    const model = requestedModel(content);
    if (isString(model)) return model;
  } catch {
    // As invalid as a request without a model.
  }
  throw new ApiError(400, "REQUEST_INVALID");
}

/** A request to the gateway. Conversations are long, so they stay bytes wherever they can. */
export class ChatRequest {
  readonly model: string;
  readonly #content: Buffer;
  #body: ValueRecord | undefined;

  constructor({ buffer, byteOffset, byteLength }: Uint8Array) {
    this.#content = Buffer.from(buffer, byteOffset, byteLength);
    this.model = modelOf(this.#content);
  }

  /** The parsed request, which all readers share. */
  get body(): ValueRecord {
    return (this.#body ??= this.parse());
  }

  /** A copy that may be changed. */
  parse(): ValueRecord {
    return JSON.parse(this.#content.toString("utf8")) as ValueRecord;
  }

  /** Every character of the texts in it is a byte of theirs: decoding a long conversation costs more than parsing it. */
  parseBytes(): unknown {
    return JSON.parse(this.#content.toString("latin1"));
  }

  /** Whether the stream is to end with its counts. Quotes in texts are escaped, so only the field itself is found. */
  get asksForCounts(): boolean {
    return this.#content.includes('"stream_options":{"include_usage":true}');
  }

  /** The request under the model's name at its provider. */
  withModel(model: string): string | Uint8Array {
    const expected = opening(this.model);
    // Parsers differ on a repeated key. Here both the first and the last "model" are the one that was checked.
    if (!expected.equals(this.#content.subarray(0, expected.length))) {
      return JSON.stringify({ ...this.parse(), model });
    }
    if (model === this.model) return this.#content;
    return Buffer.concat([opening(model), this.#content.subarray(expected.length)]);
  }
}
