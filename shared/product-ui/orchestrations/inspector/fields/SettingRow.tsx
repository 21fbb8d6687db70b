/*
 * Draws one setting of the inspected step and puts its problem, if it has one, at the field, with
 * a button that repairs it where a repair is known. The inspector's context gives the problem by
 * field name. A problem that isn't quiet leads to a fresh validation of the node, since the repair
 * functions need the issue itself. A click passes the repaired configuration to `run`.
 */
import { validateOrchestrationConfiguration } from "@corvane/client-sdk/orchestrations/configuration.ts";
import {
  configurationRepair,
  repairOrchestrationConfiguration,
} from "@corvane/client-sdk/orchestrations/configurationEdits.ts";
import type { ReactNode } from "react";
import { TextButton } from "../../../components/buttons/TextButton.tsx";
import { Field } from "../../../components/forms/Field.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { useSettingLabels } from "./labels.ts";

interface SettingRowProps {
  readonly field: string;
  readonly label?: string | undefined;
  readonly aside?: ReactNode;
  readonly description?: ReactNode;
  /** Found by the control itself. */
  readonly error?: string | undefined;
  readonly children: ReactNode;
}

/** One setting with its name, its problem and, where there is one, the problem's remedy. */
export function SettingRow({ field, label, aside, description, error, children }: SettingRowProps) {
  const t = useTranslate();
  const { fieldLabel } = useSettingLabels();
  const { node, run, disabled, problemOf } = useInspector();
  const problem = problemOf(field);
  // A quiet problem takes the description's place below instead of the error's, so no issue is
  // looked up and no remedy offered for it.
  const issue =
    problem && !problem.isQuiet
      ? validateOrchestrationConfiguration(node.componentKey, node.config).find(({ path }) => path === field)
      : undefined;
  const repair = issue && configurationRepair(node.componentKey, node.config, issue);
  // Falsy without an issue, without a repair or while the inspector is disabled, so that `mend ||
  // aside` falls back to the caller's aside.
  const mend = issue && repair && !disabled && (
    <TextButton
      className="text-sm"
      onClick={() => {
        const config = repairOrchestrationConfiguration(node.componentKey, node.config, issue);
        run([{ type: "UPDATE_NODE", nodeId: node.id, config }]);
      }}
    >
      {t(
        repair.action === "CONVERT_NUMBER"
          ? "orchestration.inspector.convertNumber"
          : "orchestration.inspector.useDefault",
      )}
    </TextButton>
  );
  return (
    <Field
      name={field}
      label={label ?? fieldLabel(field)}
      aside={mend || aside}
      description={problem?.isQuiet ? problem.text : description}
      error={error ?? (problem && !problem.isQuiet ? problem.text : undefined)}
    >
      {children}
    </Field>
  );
}
