import type { desensitizationRequests } from "../../../../src/shared/desensitization/requests.ts";
import type { InWorkspace } from "../../../../src/shared/ipc/contract.ts";

/** The redaction service as the screens use it. */
export type DesensitizationApi = InWorkspace<typeof desensitizationRequests>;
