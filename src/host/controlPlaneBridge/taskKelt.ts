import { respondCode, type ControlPlaneExchange } from "./exchange.ts";

/** This desktop has no Kelt task tool. The call is still never forwarded. */
export async function invokeTaskKelt({ response }: ControlPlaneExchange): Promise<void> {
  respondCode(response, 503, "OSTREL_KELT_TASK_HOST_UNAVAILABLE");
}
