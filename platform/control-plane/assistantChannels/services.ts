import { serviceKey } from "../services.ts";

/** The messengers that run beside the local control plane. Elsewhere no module provides them. */
export interface ExampleMessengers {
  /** Their address, once they run. */
  readonly origin: Promise<string>;
}

export const exampleMessengers = serviceKey<ExampleMessengers>("exampleMessengers");
