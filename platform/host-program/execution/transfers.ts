import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import { ControlPlaneFailure, responseFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { Runner } from "../worker/runner.ts";

export async function digestOf(file: string): Promise<string> {
  const digest = createHash("sha256");
  await pipeline(createReadStream(file), digest);
  return digest.digest("hex");
}

/** Requests a signed URL through the bridge, and fails as the control-plane client would. */
export async function transfer(
  { serverUrl }: Runner,
  uri: string,
  init: RequestInit,
  consume: (response: Response) => Promise<unknown> = (response) => response.arrayBuffer(),
): Promise<void> {
  const { pathname, search } = new URL(uri, serverUrl);
  try {
    const response = await fetch(new URL(serverUrl).origin + pathname + search, {
      ...init,
      redirect: "error",
    });
    if (!response.ok) throw responseFailure(response.status, await response.json().catch(() => undefined));
    await consume(response);
  } catch (cause) {
    // That is how `fetch` reports the network; a full disk is not worth a retry.
    throw cause instanceof TypeError
      ? new ControlPlaneFailure("CONTROL_PLANE_UNREACHABLE", { cause })
      : cause;
  }
}
