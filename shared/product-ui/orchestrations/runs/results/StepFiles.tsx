import { isString, isUuid, recordsIn } from "@corvane/client-sdk/validation/values.ts";
import { useOrchestrationsScreen } from "../../context.ts";

const filesIn = (value: unknown) =>
  recordsIn(value).flatMap(({ id, name, size }) =>
    isUuid(id) ? [{ id, fileName: isString(name) && name ? name : id, length: Number(size) || 0 }] : [],
  );

/** The files that a step has taken or made. */
export function StepFiles({ files }: { readonly files: unknown }) {
  const { FileCards } = useOrchestrationsScreen();
  const shown = filesIn(files);
  return shown.length > 0 && <FileCards files={shown} />;
}
