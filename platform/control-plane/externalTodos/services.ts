import { serviceKey } from "../services.ts";

/** The example office platform that runs beside the local control plane. Elsewhere no module provides it. */
export interface ExampleOffice {
  /** Its address, once it runs. */
  readonly origin: Promise<string>;
}

export const exampleOffice = serviceKey<ExampleOffice>("exampleOffice");
