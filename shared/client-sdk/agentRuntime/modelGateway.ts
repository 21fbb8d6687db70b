/** The model gateway cuts off a response that grows past this; retrying it is pointless. */
export const MAX_MODEL_RESPONSE_BYTES = 8 * 1024 * 1024;
export const RESPONSE_TOO_LARGE = "WORKBENCH_MODEL_GATEWAY_RESPONSE_TOO_LARGE";
