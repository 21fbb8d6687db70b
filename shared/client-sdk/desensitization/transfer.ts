import { failureField } from "../errors/failures.ts";

const REJECTIONS = new Map<unknown, string>([
  [400, "DESENSITIZATION_TRANSFER_REJECTED"],
  [403, "DESENSITIZATION_TRANSFER_ACCESS_DENIED"],
  [404, "DESENSITIZATION_TRANSFER_ACCESS_DENIED"],
  [409, "DESENSITIZATION_TRANSFER_REJECTED"],
  [413, "DESENSITIZATION_TRANSFER_REJECTED"],
  [415, "DESENSITIZATION_TRANSFER_REJECTED"],
  [422, "DESENSITIZATION_TRANSFER_REJECTED"],
]);

/** The code for a commit that the control plane has clearly refused; nothing if it may have stored the file. */
export const desensitizationTransferError = (failure: unknown): string | undefined =>
  REJECTIONS.get(failureField(failure, "status"));
