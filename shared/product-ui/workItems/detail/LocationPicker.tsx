/*
 * Offers the execution locations as choices in a field picker, each with its translated label and
 * icon.
 */
import {
  WORK_EXECUTION_LOCATIONS,
  type WorkExecutionLocation,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import Cloud from "lucide-react/icons/cloud";
import Monitor from "lucide-react/icons/monitor";
import { decorativeIcon } from "../../components/icon.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { FieldPicker } from "../fields/pickers.tsx";

/**
 * Looked up by location, so a value added to the vocabulary needs an icon here too.
 */
export const LOCATION_ICONS = { LOCAL_RUNTIME: Monitor, CLOUD_SANDBOX: Cloud };

interface LocationPickerProps {
  readonly value: WorkExecutionLocation;
  readonly onValueChange: (location: WorkExecutionLocation) => void;
  readonly disabled?: boolean;
  /** Of a task, which is done on the computers of whoever asks for it, wherever this is read. */
  readonly ofTask?: boolean;
}

/**
 * `ofTask` is taken out because it only changes a label; the other props go on to the picker.
 */
export function LocationPicker({ ofTask = false, ...props }: LocationPickerProps) {
  const t = useTranslate();
  // With `ofTask`, "LOCAL_RUNTIME" is labelled by the key ending in "own", while the value that is
  // picked stays "LOCAL_RUNTIME".
  const choices = WORK_EXECUTION_LOCATIONS.map((value) => ({
    value,
    label: t(`work.execution.location.${ofTask && value === "LOCAL_RUNTIME" ? "own" : value}`),
    icon: decorativeIcon(LOCATION_ICONS[value], "text-muted"),
  }));
  return <FieldPicker {...props} name={t("work.execution.location.label")} choices={choices} />;
}
