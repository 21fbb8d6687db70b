import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { RedactionCore } from "./core.ts";

/** With these an engine fails whose files are damaged, though some documents cause them, too. */
const SYMPTOMS = new Set([
  "DESENSITIZATION_PROCESS_FAILED",
  "DESENSITIZATION_ENGINE_RESPONSE_INVALID",
  "DESENSITIZATION_RUNTIME_IMPORT_FAILED",
  "DESENSITIZATION_PATH_UNAVAILABLE",
  "DESENSITIZATION_PROCESSING_FAILED",
  "DESENSITIZATION_MODEL_MISSING",
  "DESENSITIZATION_OCR_MISSING",
]);

/** Whether the engine has failed for its own files' sake. Pages then offer its repair. */
export async function isEngineDamaged(
  { installer, statusChanged }: Pick<RedactionCore, "installer" | "statusChanged">,
  failure: unknown,
): Promise<boolean> {
  if (!SYMPTOMS.has(failureCode(failure) ?? "") || !(await installer.findDamage())) return false;
  statusChanged();
  return true;
}
