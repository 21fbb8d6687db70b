import { setTimeout as delay } from "node:timers/promises";

const BUSY_RETRY_MS = 1000;

type Broker = "CONVERT" | "PAGE" | "PRINT";

const endpointOf = (broker: Broker) => process.env[`CORVANE_DOCUMENT_${broker}_ENDPOINT`];

export const canConvert = (): boolean => Boolean(endpointOf("CONVERT"));
export const canShowPages = (): boolean => Boolean(endpointOf("PAGE"));
export const canPrint = (): boolean => Boolean(endpointOf("PRINT"));

/** The desktop serves one print job at a time, so a busy broker is retried. */
export async function callBroker(
  broker: Broker,
  body: string | Uint8Array<ArrayBuffer>,
  signal: AbortSignal,
): Promise<Response> {
  const headers = { Authorization: `Bearer ${process.env[`CORVANE_DOCUMENT_${broker}_TOKEN`]}` };
  for (;;) {
    const response = await fetch(endpointOf(broker) ?? "", {
      method: "POST",
      headers,
      body,
      signal,
      redirect: "error",
    });
    if (response.status !== 429) return response;
    await delay(BUSY_RETRY_MS, undefined, { signal });
  }
}
