/*
 * Shows a value flow definition in three tabs and, while it is editable, lets people change and
 * publish it. A context carries the two ways to edit down to the menus and buttons: open puts an
 * edit into state, which shows the form dialog, and apply saves an edit directly. Either way the
 * edit is applied to the whole document, which is sent together with the id and version it is
 * based on. Without the context value the same components render read-only, so they need no flag
 * of their own.
 */
import { editValueFlowDocument, type ValueFlowEdit } from "@corvane/client-sdk/valueFlows/editing.ts";
import type { ValueFlowDefinition, ValueFlowStage } from "@corvane/client-sdk/valueFlows/records.ts";
import ArrowDown from "lucide-react/icons/arrow-down";
import ArrowUp from "lucide-react/icons/arrow-up";
import Pencil from "lucide-react/icons/pencil";
import Plus from "lucide-react/icons/plus";
import Trash from "lucide-react/icons/trash-2";
import { createContext, use, useState, type ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { zoneLabel } from "../components/forms/timeZoneChoices.ts";
import { DescriptionItem, DescriptionList } from "../components/layout/DescriptionList.tsx";
import { PageBody } from "../components/layout/Page.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { useNotices, useValueFlows } from "./context.ts";
import { EditDialog, type FormEdit } from "./EditDialog.tsx";
import { aggregationKeys } from "./MetricsDashboard.tsx";

interface Editing {
  /** Opens the form of an edit. */
  readonly open: (edit: FormEdit) => void;
  /** Saves an edit that needs no form. */
  readonly apply: (edit: ValueFlowEdit) => void;
}

/** Absent where the flow can only be read. */
const EditingContext = createContext<Editing | undefined>(undefined);

/**
 * Describes one item to its menu: the edit that fills the form, and the edit that removes the
 * item. Both are plain data prepared by the caller, so the menu needs to know nothing about
 * stages, operations, metrics or bindings.
 */
interface ItemMenuProps {
  readonly name: string;
  readonly edit: FormEdit;
  readonly removal: ValueFlowEdit;
  /** For what has an order: its place, and how many there are. */
  readonly place?: { readonly id: string; readonly position: number; readonly count: number };
}

function ItemMenu({ name, edit, removal, place }: ItemMenuProps) {
  const t = useTranslate();
  const confirm = useConfirm();
  const editing = use(EditingContext);
  // Read-only flows get no menu at all. The hooks stand above this return so that their order
  // stays the same when editability changes.
  if (!editing) return undefined;
  async function remove(): Promise<void> {
    const title = t("valueFlow.editor.delete", { name });
    // Removal takes effect only after the confirmation. The optional call is for the type checker,
    // which does not carry the check above into a function declaration.
    if (await confirm({ title, confirmLabel: t("common.delete"), dangerous: true })) editing?.apply(removal);
  }
  // Moves are offered only where there is room. With a count of 3, position 0 can go down,
  // position 1 both ways and position 2 up; a single item has neither entry. This relies on
  // positions that start at 0 and run within the same group that count measures.
  return (
    <ActionMenu name={name}>
      <DropdownMenuItem icon={Pencil} onSelect={() => editing.open(edit)}>
        {t("common.edit")}
      </DropdownMenuItem>
      {place && place.position > 0 && (
        <DropdownMenuItem
          icon={ArrowUp}
          onSelect={() => editing.apply({ kind: "move", id: place.id, by: -1 })}
        >
          {t("valueFlow.editor.moveUp")}
        </DropdownMenuItem>
      )}
      {place && place.position < place.count - 1 && (
        <DropdownMenuItem
          icon={ArrowDown}
          onSelect={() => editing.apply({ kind: "move", id: place.id, by: 1 })}
        >
          {t("valueFlow.editor.moveDown")}
        </DropdownMenuItem>
      )}
      <DropdownMenuItem dangerous icon={Trash} onSelect={() => void remove()}>
        {t("common.delete")}
      </DropdownMenuItem>
    </ActionMenu>
  );
}

/**
 * Opens the form with the starting values the caller passes in. Such an edit carries no id, which
 * is what marks it as new. Renders nothing when the flow is read-only.
 */
function AddButton({ edit, children }: { readonly edit: FormEdit; readonly children: ReactNode }) {
  const editing = use(EditingContext);
  return (
    editing && (
      <Button tone="ghost" size="compact" icon={Plus} onClick={() => editing.open(edit)}>
        {children}
      </Button>
    )
  );
}

/**
 * Shared by the operation and binding rows, so that both are indented alike under the stage's
 * heading.
 */
const rowClass = "flex min-h-9 items-center gap-2 py-1 pr-2 pl-10";

/**
 * Shows one stage with its operations first and its bindings below them. It takes the whole
 * definition because operations and bindings are kept in flat lists and point to their stage
 * through stageId.
 */
function StageCard({
  definition: { stages, operations, bindings },
  stage,
}: {
  readonly definition: ValueFlowDefinition;
  readonly stage: ValueFlowStage;
}) {
  const t = useTranslate();
  const { id, name, position, completionEvidenceRequired } = stage;
  // Only this stage's operations. The length of this list, not of the whole list, is the count for
  // moving: an operation at position 1 of 2 in its stage cannot go down, however many other stages
  // have.
  const own = operations.filter(({ stageId }) => stageId === id);
  // Bindings are handled without an id: editing passes the old binding as replaces, and removal
  // passes the binding itself. They have no place either, so their menu offers no moves. Their
  // React key is the index in the full list, as non-matching entries render as false instead of
  // being filtered out. The last row holds only add buttons; read-only they render nothing, and
  // empty:hidden then takes the row and its padding away.
  return (
    <li className="rounded-lg border border-line">
      <div className="flex min-h-10 items-center gap-2.5 py-1.5 pr-2 pl-3">
        <span className="grid size-5 shrink-0 place-items-center rounded-full bg-fill-strong text-xs tabular-nums">
          {position + 1}
        </span>
        <h3 className="min-w-0 truncate font-medium">{name}</h3>
        {completionEvidenceRequired && <Badge>{t("valueFlow.editor.evidenceRequired")}</Badge>}
        <span className="grow" />
        <ItemMenu
          name={name}
          edit={{ kind: "stage", id, name, completionEvidenceRequired }}
          removal={{ kind: "remove", id }}
          place={{ id, position, count: stages.length }}
        />
      </div>
      <ul>
        {own.map((operation) => (
          <li key={operation.id} className={rowClass}>
            <span className="min-w-0 truncate">{operation.name}</span>
            {!operation.required && <Badge>{t("valueFlow.operation.optional")}</Badge>}
            <span className="grow" />
            <ItemMenu
              name={operation.name}
              edit={{ ...operation, kind: "operation" }}
              removal={{ kind: "remove", id: operation.id }}
              place={{ id: operation.id, position: operation.position, count: own.length }}
            />
          </li>
        ))}
        {bindings.map(
          (binding, index) =>
            binding.stageId === id && (
              <li key={index} className={rowClass}>
                <span className="max-w-1/3 shrink-0 truncate text-muted">{binding.key}</span>
                <span className="min-w-0 grow truncate">{binding.value}</span>
                <ItemMenu
                  name={binding.key}
                  edit={{ ...binding, kind: "binding", replaces: binding }}
                  removal={{ kind: "removeBinding", binding }}
                />
              </li>
            ),
        )}
      </ul>
      <div className="flex gap-1 pb-2 pl-7.5 empty:hidden">
        <AddButton edit={{ kind: "operation", stageId: id, name: "", required: true }}>
          {t("valueFlow.editor.addOperation")}
        </AddButton>
        <AddButton edit={{ kind: "binding", stageId: id, key: "", value: "" }}>
          {t("valueFlow.editor.addBinding")}
        </AddButton>
      </div>
    </li>
  );
}

function Stages({ definition }: { readonly definition: ValueFlowDefinition }) {
  const t = useTranslate();
  // Built once and used in two places: as the action of the empty state, or below the list when
  // there are stages.
  const add = (
    <AddButton edit={{ kind: "stage", name: "", completionEvidenceRequired: false }}>
      {t("valueFlow.editor.addStage")}
    </AddButton>
  );
  if (definition.stages.length === 0)
    return <EmptyState title={t("valueFlow.editor.noStages")} action={add} />;
  return (
    <div className="flex flex-col items-start gap-3">
      <ol className="flex w-full flex-col gap-3">
        {definition.stages.map((stage) => (
          <StageCard key={stage.id} definition={definition} stage={stage} />
        ))}
      </ol>
      {add}
    </div>
  );
}

/**
 * Lists the metrics with their translated aggregation. Metrics are passed to the menu without a
 * place, so they can be edited and removed but not moved. A new metric starts with SUM.
 */
function Metrics({ definition: { metrics } }: { readonly definition: ValueFlowDefinition }) {
  const t = useTranslate();
  const add = (
    <AddButton edit={{ kind: "metric", name: "", aggregation: "SUM" }}>
      {t("valueFlow.editor.addMetric")}
    </AddButton>
  );
  if (metrics.length === 0) {
    return (
      <EmptyState
        title={t("valueFlow.editor.noMetrics")}
        description={t("valueFlow.dashboard.source")}
        action={add}
      />
    );
  }
  return (
    <div className="flex flex-col items-start gap-3">
      <ul className="w-full divide-y divide-line rounded-lg border border-line">
        {metrics.map((metric) => (
          <li key={metric.id} className="flex min-h-10 items-center gap-3 py-1 pr-2 pl-3">
            <span className="min-w-0 grow truncate">{metric.name}</span>
            <span className="shrink-0 text-muted">{t(aggregationKeys[metric.aggregation])}</span>
            <ItemMenu
              name={metric.name}
              edit={{ ...metric, kind: "metric" }}
              removal={{ kind: "remove", id: metric.id }}
            />
          </li>
        ))}
      </ul>
      {add}
    </div>
  );
}

/**
 * Shows name, description and time zone, with a single edit button for all three instead of an
 * item menu, since basic data can be neither removed nor moved. The button's edit carries the
 * current values as the form's starting point.
 */
function Basics({ definition }: { readonly definition: ValueFlowDefinition }) {
  const t = useTranslate();
  const editing = use(EditingContext);
  const { name, description, timeZone } = definition;
  return (
    <div className="flex flex-col items-start gap-4">
      <DescriptionList>
        <DescriptionItem label={t("common.name")}>{name}</DescriptionItem>
        <DescriptionItem label={t("common.description")}>
          {description && <span className="wrap-anywhere whitespace-pre-wrap">{description}</span>}
        </DescriptionItem>
        <DescriptionItem label={t("valueFlow.editor.timeZone")}>
          {zoneLabel(useLocale(), timeZone)}
        </DescriptionItem>
      </DescriptionList>
      {editing && (
        <Button
          size="compact"
          icon={Pencil}
          onClick={() => editing.open({ kind: "basics", name, description, timeZone })}
        >
          {t("common.edit")}
        </Button>
      )}
    </div>
  );
}

/**
 * The keys must match the tab values and the values of state.step, because the editor picks the
 * component to render by that key. All three take the same definition prop, which lets one element
 * serve them all.
 */
const steps = { basic: Basics, stages: Stages, metrics: Metrics } as const;

/** A draft is edited piece by piece, and each is saved at once. What is published can only be read. */
export function DefinitionEditor({
  definition,
  editable,
}: {
  readonly definition: ValueFlowDefinition;
  readonly editable: boolean;
}) {
  const t = useTranslate();
  const confirm = useConfirm();
  // The open tab lives in the shared view state rather than here, so other code can open a certain
  // step, as the create dialog does with "stages" or "basic".
  const { api, state, change } = useValueFlows();
  const { id, version, name, status, stages, metrics } = definition;
  // The edit whose form is open, or undefined when there is none. Closing sets it back, which
  // unmounts the dialog, so the next edit starts with fresh form state.
  const [edit, setEdit] = useState<FormEdit>();
  // Applies one edit to the definition of the current render and sends the full resulting
  // document. Only edits without a form, such as moves and removals, come through here; the dialog
  // does its own saving.
  const saving = useMutation(
    (next: ValueFlowEdit) => api.update(id, version, editValueFlowDocument(definition, next)),
    useNotices("valueFlow.notice.saved", "valueFlow.notice.saveFailed"),
  );
  const publishing = useMutation(
    () => api.publish(id, version),
    useNotices("valueFlow.notice.published", "valueFlow.notice.publishFailed"),
  );
  // Asks first, then publishes the id and version on display. Declining leaves everything as it
  // was. The button is disabled while there are no stages, so an empty flow cannot be published
  // from here.
  async function publish(): Promise<void> {
    const isConfirmed = await confirm({
      title: t("valueFlow.editor.publish.title", { name }),
      description: t("valueFlow.editor.publish.final"),
      confirmLabel: t("valueFlow.editor.publish"),
    });
    if (isConfirmed) publishing.mutate();
  }
  // Needs a capital letter, as JSX would read a lowercase name as an HTML element.
  const Step = steps[state.step];
  // The context value alone decides whether the tabs below can edit. Undefined hides the item
  // menus, add buttons and the edit button of the basic data together.
  return (
    <EditingContext value={editable ? { open: setEdit, apply: saving.mutate } : undefined}>
      <div className="flex shrink-0 items-center gap-2 px-6 pt-2 pb-1">
        <h2 className="min-w-0 truncate text-lg font-semibold">{name}</h2>
        <Badge tone={status === "PUBLISHED" ? "success" : "neutral"}>{t(`valueFlow.status.${status}`)}</Badge>
        <span className="grow" />
        {editable && (
          <Button
            tone="primary"
            busy={publishing.isPending}
            disabled={stages.length === 0}
            onClick={() => void publish()}
          >
            {t("valueFlow.editor.publish")}
          </Button>
        )}
      </div>
      <Tabs
        aria-label={name}
        value={state.step}
        onValueChange={(step) => change({ step })}
        tabs={[
          { value: "basic", label: t("valueFlow.editor.step.basic") },
          { value: "stages", label: t("valueFlow.editor.step.stages"), count: stages.length },
          { value: "metrics", label: t("valueFlow.editor.step.metrics"), count: metrics.length },
        ]}
      >
        <PageBody narrow>
          <Step definition={definition} />
        </PageBody>
      </Tabs>
      {edit && <EditDialog definition={definition} initial={edit} onClose={() => setEdit(undefined)} />}
    </EditingContext>
  );
}
