/*
 * Shows one node's name, problems and settings, and turns edits into graph commands. `Panel`
 * builds an `Inspector` from the node, the catalogue and the issues and shares it through context;
 * the settings below read values and problems from it and write through its `set`, `patch` and
 * `run`. Edits leave through `onChange`, and the changed graph is expected back as a prop. Between
 * the two, a ref holds the newest configuration, so that quick successive edits build on each
 * other.
 */
import { disconnectedEdges, keepWayOn } from "@corvane/client-sdk/orchestrations/componentDescriptors.ts";
import {
  findComponent,
  newNodeConfiguration,
} from "@corvane/client-sdk/orchestrations/components/registry.ts";
import {
  componentDescriptionKey,
  componentNameKey,
} from "@corvane/client-sdk/orchestrations/components/texts.ts";
import {
  effectiveConfiguration,
  validateOrchestrationConfiguration,
} from "@corvane/client-sdk/orchestrations/configuration.ts";
import {
  orchestrationFieldState,
  setOrchestrationConfigurationField,
} from "@corvane/client-sdk/orchestrations/configurationEdits.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isString, present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import ChevronRight from "lucide-react/icons/chevron-right";
import { useLayoutEffect, useMemo, useRef, useState, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { RenderBoundary } from "../../components/feedback/RenderBoundary.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { componentIcon } from "../componentIcons.ts";
import { storableConfiguration } from "../editor/session/heldSettings.ts";
import { importedNodeMatchBadge } from "../editor/validation/labels.ts";
import type { InspectorCatalogue } from "./catalogue.ts";
import { InspectorContext, useInspector, type Inspector, type InspectorCommand } from "./context.ts";
import { useSettingLabels } from "./fields/labels.ts";
import { Setting } from "./fields/Setting.tsx";
import { panels } from "./panels/panels.tsx";

/** Of the graph, at this node. */
export interface InspectorIssue {
  /**
   * Serves as the React key of the alert for issues without a field, so it has to be unique among
   * them.
   */
  readonly id: string;
  /** The configuration field; none for the node as a whole. */
  readonly fieldPath?: string | undefined;
  /** In the user's language. */
  readonly message: string;
}

export interface NodeInspectorProps extends Pick<Inspector, "graph"> {
  /**
   * Nothing is rendered if the graph has no node with this id.
   */
  readonly nodeId: string;
  readonly catalogue: InspectorCatalogue;
  /** What concerns other nodes too. The configuration's own problems are found here, at each keystroke. */
  readonly issues?: readonly InspectorIssue[];
  /**
   * A frozen node is read-only even without this.
   */
  readonly disabled?: boolean;
  /** The user is here to fill in what is missing: that is a problem now, and no longer a hint. */
  readonly isAskedFor?: boolean;
  /** Beside the name: run this step, more, close. */
  readonly actions?: ReactNode;
  /** Below the settings. */
  readonly children?: ReactNode;
  /**
   * Called at every keystroke. The commands are one step: apply them to `graph` at once and in their order; of
   * several updates of one node that haven't been sent yet, only the last counts.
   */
  readonly onChange: (commands: readonly InspectorCommand[]) => void;
}

/**
 * One shared array keeps the default identical between renders; a new one each time would rebuild
 * the memoised inspector at every render.
 */
const NO_ISSUES: readonly InspectorIssue[] = [];
const MAX_SUMMARY_PARTS = 3;

/** Settings that few change, behind a line that says what they are set to. */
function MoreSettings({ fields }: { readonly fields: readonly string[] }) {
  const t = useTranslate();
  const { node, values, problemOf } = useInspector();
  const { fieldLabel, optionLabels } = useSettingLabels();
  // The fields are mounted only while the section is open, or while a problem holds it open.
  const [isOpen, setOpen] = useState(false);
  // Quiet problems, such as a required field not yet touched, don't force the section open.
  const hasProblem = fields.some((field) => problemOf(field)?.isQuiet === false);
  const parts = fields.flatMap((field) => {
    const value = values[field];
    const state = orchestrationFieldState(
      node.componentKey,
      node.config,
      field,
      optionLabels(field, [value]),
      t,
    );
    // The summary shows plain values only: fields in another state, empty ones and objects are
    // left out.
    if (state?.kind !== "fixed" || value === "" || typeof value === "object") return [];
    // A switch that is on shows as its label alone; one that is off isn't mentioned.
    if (typeof value === "boolean") return value ? [fieldLabel(field)] : [];
    // An option's label is preferred to the stored value: a field "Mode" holding "fast", whose
    // option is labelled "Quick", reads "Mode Quick".
    const text = state.options?.find((option) => option.value === value)?.label ?? valueText(value);
    return [`${fieldLabel(field)} ${text}`];
  });
  return (
    <details
      open={isOpen || hasProblem}
      onToggle={({ currentTarget }) => setOpen(currentTarget.open)}
      className="group mb-4"
    >
      <summary className="mb-2 flex cursor-pointer list-none items-center gap-2 rounded-sm">
        <ChevronRight aria-hidden="true" className="size-4 shrink-0 text-muted group-open:rotate-90" />
        <span className="shrink-0 font-medium">{t("orchestration.inspector.more")}</span>
        <span className="grow truncate text-right text-sm text-muted group-open:invisible">
          {parts.slice(0, MAX_SUMMARY_PARTS).join(" · ")}
        </span>
      </summary>
      {(isOpen || hasProblem) && fields.map((field) => <Setting key={field} field={field} />)}
    </details>
  );
}

/** Where a node came from. */
function ImportOrigin() {
  const origin = importedNodeMatchBadge(useInspector().node.config);
  return (
    origin && (
      <p className="mb-4 flex items-center gap-2 text-sm text-muted">
        <Badge tone={origin.tone}>{origin.label}</Badge>
        <span className="truncate">{origin.originalType}</span>
      </p>
    )
  );
}

/**
 * Picks the form for the node's component. `Panel` wraps this in a `RenderBoundary`, so settings
 * that throw while rendering leave the name and the alerts in place and offer a reset.
 */
function Settings() {
  const t = useTranslate();
  const { node } = useInspector();
  const component = findComponent(node.componentKey);
  if (!component)
    return (
      <Alert tone="warning">
        {t("orchestration.inspector.unknownComponent", { component: node.componentKey })}
      </Alert>
    );
  // A component without a panel of its own gets all its fields in the collapsible section. A panel
  // may have a main part, further fields, or both.
  const { Main, more } = panels.get(component.key) ?? { more: Object.keys(component.fields) };
  return (
    <>
      <p className="mb-4 text-sm text-muted">{t(componentDescriptionKey(component))}</p>
      {Main && <Main />}
      {more && <MoreSettings fields={more} />}
    </>
  );
}

/** Edges that a change of the settings has left without an outlet. */
function DisconnectedEdges() {
  const t = useTranslate();
  const { graph, node, run, disabled } = useInspector();
  // Edges are deleted by id, so those without one are neither counted nor sent.
  const edgeIds = disconnectedEdges(graph, node.id).flatMap(({ id }) => id ?? []);
  if (edgeIds.length === 0) return null;
  return (
    <Alert
      tone="warning"
      className="mb-4"
      action={
        <Button size="compact" disabled={disabled} onClick={() => run([{ type: "DELETE_EDGES", edgeIds }])}>
          {t("orchestration.inspector.disconnect")}
        </Button>
      }
    >
      {t("orchestration.inspector.disconnected", { count: edgeIds.length })}
    </Alert>
  );
}

/** Name and settings of one node. Fills its container, and scrolls its settings. */
export function NodeInspector(props: NodeInspectorProps) {
  const { graph, nodeId } = props;
  const node = graph.nodes.find(({ id }) => id === nodeId);
  // The key remounts the panel when another node is selected. Touched fields and the latest
  // configuration would otherwise carry over from the previous node.
  return node && <Panel key={nodeId} {...props} node={node} />;
}

function Panel({
  graph,
  node,
  catalogue,
  issues = NO_ISSUES,
  disabled: isReadOnly = false,
  isAskedFor = false,
  actions,
  children,
  onChange,
}: NodeInspectorProps & Pick<Inspector, "node">) {
  const t = useTranslate();
  const { id: nodeId, componentKey, config } = node;
  const disabled = isReadOnly || node.frozen;
  /** Fields that the user has been in. What a new node lacks isn't a mistake yet. */
  const [touched, setTouched] = useState<ReadonlySet<string>>(new Set());
  /** Answers that come later, such as a new agent's id, belong to the configuration of then. */
  const latest = useRef(config);
  // Brings the ref back in line when the configuration changes from outside, before the browser
  // paints, so the next edit doesn't build on old settings. `void` keeps the assigned value from
  // being returned, since React would take it for a cleanup function.
  useLayoutEffect(() => void (latest.current = config), [config]);

  // The context value changes only with its dependencies, which spares the settings a render when
  // something unrelated changes.
  const inspector = useMemo((): Inspector => {
    // One problem per field: if several share a path, the last one stands.
    const own = new Map(
      validateOrchestrationConfiguration(componentKey, config).map((issue) => [issue.path, issue]),
    );
    // Issues without a field land under undefined, which `problemOf` isn't asked for; they are
    // shown as alerts above the settings instead.
    const others = new Map(issues.map(({ fieldPath, message }) => [fieldPath, message]));
    // Every command of the inspector passes here, so this check alone keeps a read-only node from
    // sending changes.
    const run = (commands: readonly InspectorCommand[]) => {
      if (!disabled) onChange(commands);
    };
    // Changes several fields in one step. Callers that must keep fields consistent should use this
    // rather than several `set` calls, so that a single update carries them all.
    const patch = (fields: ValueRecord) => {
      // From here on, a missing value in these fields is a visible problem.
      setTouched((known) => new Set([...known, ...Object.keys(fields)]));
      // Starts from the ref, not from `config`: if a and then b are set before the next render,
      // the second update holds both. As only the last unsent update counts, starting from
      // `config` would lose a.
      let next = latest.current;
      for (const [field, value] of Object.entries(fields))
        next = setOrchestrationConfigurationField(componentKey, next, field, value);
      // Must come before the ref is overwritten, because it compares the settings before this edit
      // with those after it.
      const edges = keepWayOn(graph, { ...node, config: latest.current }, next);
      latest.current = next;
      // The node's update goes first and the edge commands follow, all in one call, so that they
      // are applied as one step.
      run([{ type: "UPDATE_NODE", nodeId, config: present(next) }, ...edges]);
    };
    return {
      graph,
      node,
      values: effectiveConfiguration(componentKey, config),
      catalogue,
      disabled,
      // The configuration's own problems win over issues passed in. A code ending in REQUIRED, or
      // an incomplete condition, stays quiet until the field is touched or `isAskedFor` is set;
      // other codes are loud at once, and so are passed-in issues.
      problemOf(field) {
        const issue = own.get(field);
        if (issue)
          return {
            text: t(`orchestration.problem.${issue.code}`),
            isQuiet:
              /REQUIRED$|^CONDITION_INCOMPLETE$/.test(issue.code) && !isAskedFor && !touched.has(field),
          };
        const text = others.get(field);
        return text === undefined ? undefined : { text, isQuiet: false };
      },
      set: (field, value) => patch({ [field]: value }),
      patch,
      run,
    };
  }, [
    graph,
    node,
    nodeId,
    componentKey,
    config,
    catalogue,
    disabled,
    issues,
    isAskedFor,
    touched,
    t,
    onChange,
  ]);

  // No storable form means that the configuration is too large, and an alert says so while the
  // user can still shorten it.
  const isTooLarge = useMemo(() => storableConfiguration(config) === undefined, [config]);
  const component = findComponent(componentKey);
  // If it equals the component's built-in name, the input stays empty and shows the translated
  // name as its placeholder. A reset of broken settings keeps this label and replaces everything
  // else.
  const { label } = config;
  const general = issues.filter(({ fieldPath }) => fieldPath === undefined);
  return (
    <InspectorContext value={inspector}>
      <section
        data-slot="orchestration-node-inspector"
        aria-label={t("orchestration.inspector.settings")}
        className="flex min-h-0 grow flex-col"
      >
        <header className="flex h-13 shrink-0 items-center gap-2 border-b border-line px-4">
          <span className="grid size-8 shrink-0 place-items-center rounded-md bg-accent text-on-accent">
            {decorativeIcon(componentIcon(componentKey))}
          </span>
          <Input
            aria-label={t("common.name")}
            className="min-w-0 border-transparent px-1.5 font-semibold"
            disabled={disabled}
            placeholder={component && t(componentNameKey(component))}
            value={isString(label) && label !== component?.name ? label : ""}
            onValueChange={(name) => inspector.set("label", name)}
          />
          {actions}
        </header>
        <div className="min-h-0 grow overflow-y-auto px-4 pt-4">
          {isTooLarge && <Alert className="mb-4">{t("orchestration.value.tooLarge")}</Alert>}
          {general.map(({ id, message }) => (
            <Alert key={id} tone="warning" className="mb-4">
              {message}
            </Alert>
          ))}
          <ImportOrigin />
          <DisconnectedEdges />
          <RenderBoundary
            fallback={
              <Alert
                action={
                  <Button
                    size="compact"
                    disabled={disabled}
                    onClick={() =>
                      inspector.run([
                        {
                          type: "UPDATE_NODE",
                          nodeId,
                          config: { ...newNodeConfiguration(componentKey), label },
                        },
                      ])
                    }
                  >
                    {t("orchestration.inspector.reset")}
                  </Button>
                }
              >
                {t("orchestration.inspector.broken")}
              </Alert>
            }
          >
            <Settings />
          </RenderBoundary>
          {children}
        </div>
      </section>
    </InspectorContext>
  );
}
