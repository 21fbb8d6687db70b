/*
 * Opens a single memory, either to read it in `MemorySheet` or to correct and promote a candidate
 * in `CorrectionDialog`. Both build their fields from the same two tables and use
 * `experienceTexts` to turn an experience into plain texts. The dialog keeps the statement, the
 * experience texts and the result status in separate states and joins them when submitting. An
 * experience is sent only while the chosen type is EPISODIC.
 */
import {
  EXPERIENCE_RESULTS,
  MEMORY_TYPES,
  type EmployeeMemory,
  type ProcessingExperience,
} from "@corvane/client-sdk/agents/memory.ts";
import { RISK_LEVELS } from "@corvane/client-sdk/agents/workers.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { linesError } from "../../components/forms/limits.ts";
import { Select } from "../../components/forms/Select.tsx";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useAgentsScreen } from "../context.ts";
import { MEMORY_ERRORS } from "../errors.ts";
import { linesOf } from "../form/draft.ts";
import { NumberField } from "../form/NumberField.tsx";
import { agentsWrite } from "../writes.ts";

/**
 * Pairs of field name and maximum length, in display order. The names serve as keys into the
 * memory and as the last part of translation keys, so renaming one affects both.
 */
const STATEMENT_FIELDS = [
  ["subject", 500],
  ["predicate", 200],
  ["objectText", 4000],
] as const;
/**
 * The number caps the whole text of a field. `methodSteps` and `lessons` are lists typed as text,
 * and their lines are checked separately as well.
 */
const EXPERIENCE_FIELDS = [
  ["scenario", 1000],
  ["methodSteps", 10_000],
  ["result", 2000],
  ["lessons", 10_000],
  ["reusableWhen", 1000],
] as const;

/**
 * Used for the method steps and for the lessons, each on its own.
 */
const EXPERIENCE_LIST_LIMITS = { lines: 10, length: 1000 };

/** Its lists as lines. */
const experienceTexts = (experience: ProcessingExperience | undefined) => ({
  scenario: experience?.scenario ?? "",
  methodSteps: experience?.methodSteps.join("\n") ?? "",
  result: experience?.result ?? "",
  lessons: experience?.lessons.join("\n") ?? "",
  reusableWhen: experience?.reusableWhen ?? "",
});

export function MemorySheet({
  memory,
  onClose,
}: {
  readonly memory: EmployeeMemory;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  // Without an experience this gives empty texts, but the rows below then leave those fields out
  // altogether instead of showing them as empty.
  const experience = experienceTexts(memory.experience);
  // Pairs of label and value in reading order. The label is also the React key, so two fields must
  // not share a translation. Importance is made a string because a bare 0 would be falsy and
  // appear as "none".
  const rows = [
    [t("agents.memory.summary"), memory.summary],
    ...STATEMENT_FIELDS.map(([name]) => [t(`agents.memory.field.${name}`), memory[name]]),
    [t("agents.memory.importance"), String(memory.importance)],
    [t("agents.memory.risk"), t(`agents.risk.${memory.riskLevel}`)],
    ...(memory.experience
      ? EXPERIENCE_FIELDS.map(([name]) => [t(`agents.memory.field.${name}`), experience[name]])
      : []),
    [t("agents.memory.reason"), memory.reason],
  ];
  return (
    <Sheet
      title={t(`agents.memory.type.${memory.memoryType}`)}
      description={<RelativeTime value={memory.occurredAt} />}
      onClose={onClose}
    >
      <DescriptionList className="whitespace-pre-wrap">
        {rows.map(([label = "", value]) => (
          <DescriptionItem key={label} label={label}>
            {value || t("agents.memory.none")}
          </DescriptionItem>
        ))}
      </DescriptionList>
    </Sheet>
  );
}

export function CorrectionDialog({
  candidate,
  onClose,
}: {
  readonly candidate: EmployeeMemory;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  const { memoryType, subject, predicate, objectText, summary, importance, riskLevel } = candidate;
  // Starts from the candidate except for the reason, which begins empty. As `bind` marks it
  // required, whoever corrects the memory has to state their own.
  const [content, setContent] = useState({
    memoryType,
    subject,
    predicate,
    objectText,
    summary,
    importance,
    riskLevel,
    reason: "",
  });
  // Stays as typed text, and the lists are derived from it below. Storing parsed lines instead
  // would rewrite the text under the cursor.
  const [texts, setTexts] = useState(experienceTexts(candidate.experience));
  // A candidate without an experience starts as UNKNOWN, which matters once its type is switched
  // to EPISODIC.
  const [resultStatus, setResultStatus] = useState(candidate.experience?.resultStatus ?? "UNKNOWN");
  // Follows the type chosen in the form, not that of the candidate. Switching away hides the
  // experience fields but keeps their texts in state, so switching back brings them up again.
  const isExperience = content.memoryType === "EPISODIC";
  // The texts are spread first so that the parsed lists replace the two strings of the same name.
  // In the reverse order the strings would be sent.
  const experience = {
    ...texts,
    resultStatus,
    methodSteps: linesOf(texts.methodSteps),
    lessons: linesOf(texts.lessons),
  };
  // Left empty for other types, since an error in a hidden field would block submitting with
  // nothing on screen to explain it.
  const problems: Partial<Record<keyof typeof texts, string | undefined>> = isExperience
    ? {
        methodSteps: linesError(experience.methodSteps, EXPERIENCE_LIST_LIMITS, t),
        lessons: linesError(experience.lessons, EXPERIENCE_LIST_LIMITS, t),
      }
    : {};
  // Correction and promotion are one call, made with the id and version of the candidate as it was
  // opened. For types other than EPISODIC the spread of false adds nothing, so the payload has no
  // `experience` key.
  const form = useWriteForm(
    () =>
      api.correctAndPromoteMemory(candidate.id, candidate.version, {
        ...content,
        ...(isExperience && { experience }),
      }),
    { ...agentsWrite, successMessage: t("agents.memory.notice.merged"), errors: MEMORY_ERRORS, onClose },
  );
  // Gives a text field its value, limit and change handler in one go. Every field bound this way
  // is required.
  const bind = (name: "subject" | "predicate" | "objectText" | "summary" | "reason", maxLength: number) => ({
    required: true,
    maxLength,
    value: content[name],
    onValueChange(value: string) {
      // The employee recalls the summary, which repeats the statement until somebody sums it up.
      const isRepeated = name === "objectText" && content.summary === content.objectText;
      // The comparison uses the values before this edit. If summary and statement are both "a",
      // typing "ab" in the statement changes both. If the summary already reads "x", only the
      // statement changes. The summary comes last in the spread so that it overrides the old one.
      setContent({ ...content, [name]: value, ...(isRepeated && { summary: value }) });
    },
  });
  // Only the two list fields can have an entry in `problems`, so the lookup gives undefined for
  // the other experience fields and they show no error. The same two carry the hint about ten
  // lines.
  return (
    <FormDialog
      {...form}
      size="large"
      title={t("agents.memory.correct")}
      submitLabel={t("agents.memory.correct")}
      submitDisabled={Object.values(problems).some(Boolean)}
    >
      <Field label={t("agents.memory.summary")}>
        <Textarea autoGrow {...bind("summary", 8000)} />
      </Field>
      <div className="grid grid-cols-3 items-start gap-x-4">
        {STATEMENT_FIELDS.map(([name, maxLength]) => (
          <Field key={name} label={t(`agents.memory.field.${name}`)}>
            <Input {...bind(name, maxLength)} />
          </Field>
        ))}
        <Field label={t("agents.memory.kind")}>
          <Select
            value={content.memoryType}
            choices={MEMORY_TYPES.map((value) => ({ value, label: t(`agents.memory.type.${value}`) }))}
            onValueChange={(value) => setContent({ ...content, memoryType: value })}
          />
        </Field>
        <NumberField
          label={t("agents.memory.importance")}
          min={1}
          max={5}
          value={content.importance}
          onValueChange={(value) => setContent({ ...content, importance: value })}
        />
        <Field label={t("agents.memory.risk")}>
          <Select
            value={content.riskLevel}
            choices={RISK_LEVELS.map((value) => ({ value, label: t(`agents.risk.${value}`) }))}
            onValueChange={(value) => setContent({ ...content, riskLevel: value })}
          />
        </Field>
      </div>
      {isExperience && (
        <div className="grid grid-cols-2 items-start gap-x-4">
          {EXPERIENCE_FIELDS.map(([name, maxLength]) => (
            <Field
              key={name}
              label={t(`agents.memory.field.${name}`)}
              description={
                name === "methodSteps" || name === "lessons" ? t("agents.memory.tenLines") : undefined
              }
              error={problems[name]}
            >
              <Textarea
                required
                autoGrow
                maxLength={maxLength}
                value={texts[name]}
                onValueChange={(value) => setTexts({ ...texts, [name]: value })}
              />
            </Field>
          ))}
          <Field label={t("common.status")}>
            <Select
              value={resultStatus}
              choices={EXPERIENCE_RESULTS.map((value) => ({
                value,
                label: t(`agents.memory.result.${value}`),
              }))}
              onValueChange={setResultStatus}
            />
          </Field>
        </div>
      )}
      <Field label={t("agents.memory.reason")}>
        <Input {...bind("reason", 2000)} />
      </Field>
    </FormDialog>
  );
}
