/*
 * Provides the composer's menus for mode, approval policy, connectors and model with reasoning
 * effort, and a meter for the context in use. The menus read their value from the screen state and
 * write a choice back to it, except that an approval policy goes through `changeApprovalPolicy`
 * and a model is saved to the preferences as well. The choices come from the host or from the
 * SDK's lists, so the connector and model menus allow for a stored value that is no longer on
 * offer.
 */
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type { WorkbenchModelOption } from "@corvane/client-sdk/modelProviders/options.ts";
import { workbenchReasoningEfforts } from "@corvane/client-sdk/workbench/models.ts";
import { workbenchApprovalPolicies } from "@corvane/client-sdk/workbench/sessions.ts";
import ListChecks from "lucide-react/icons/list-checks";
import Plug from "lucide-react/icons/plug";
import Settings2 from "lucide-react/icons/settings-2";
import Shield from "lucide-react/icons/shield";
import ShieldBan from "lucide-react/icons/shield-ban";
import ShieldCheck from "lucide-react/icons/shield-check";
import Target from "lucide-react/icons/target";
import Zap from "lucide-react/icons/zap";
import { decorativeIcon } from "../../components/icon.tsx";
import {
  DropdownMenuCheckboxItem,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { Tooltip } from "../../components/overlays/Tooltip.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { without } from "../state/memory.ts";
import { selectedSession, useScreen, useScreenState, workingDirectory } from "../state/screen.ts";
import { chosenModel } from "../state/sending.ts";
import { changeApprovalPolicy } from "../state/turnControl.ts";
import { OptionMenu, Options } from "./OptionMenu.tsx";
import { NO_DIRECTORY } from "./useCommandMenu.ts";

/**
 * Sets the order in the menu. The state can also hold GRAPH, which is not offered here.
 */
const MODES = ["DEFAULT", "PLAN", "GOAL"] as const;
const MODE_ICONS = { DEFAULT: Zap, PLAN: ListChecks, GOAL: Target };
const POLICY_ICONS = { always: ShieldCheck, "on-request": Shield, never: ShieldBan };

export function ModeMenu({ disabled }: { readonly disabled: boolean }) {
  const t = useTranslate();
  const { screen, props } = useScreen();
  // GRAPH has no icon and no entry in this menu, so it is shown as DEFAULT. This affects the
  // display alone; the state keeps GRAPH.
  const mode = useScreenState((state) => (state.mode === "GRAPH" ? "DEFAULT" : state.mode));
  const directory = useScreenState(workingDirectory) ?? NO_DIRECTORY;
  // Keyed by path and authorization id, so that one directory's answer is not taken for another's.
  const { data } = useQuery({
    key: ["workbench", "capabilities", directory.path, directory.authorizationId],
    load: async () => props.actions.capabilities?.(directory),
  });
  // Without an answer, `?? true` keeps every mode, so the menu is complete while loading and on a
  // host without `capabilities`. A false from `includes` is not replaced, as `??` reacts only to
  // null and undefined: an answer of DEFAULT and PLAN leaves GOAL out.
  const choices = MODES.filter((value) => data?.supportedRunModes.includes(value) ?? true).map((value) => ({
    value,
    label: t(`desktop.workbench.mode.${value}`),
    description: t(`desktop.workbench.mode.${value}.description`),
    icon: decorativeIcon(MODE_ICONS[value], "text-muted"),
  }));
  return (
    <OptionMenu
      data-option-menu="mode"
      collapsible
      icon={MODE_ICONS[mode]}
      label={t("desktop.workbench.mode.label")}
      current={t(`desktop.workbench.mode.${mode}`)}
      disabled={disabled}
      className={mode === "DEFAULT" ? "shrink-0" : "shrink-0 bg-accent-soft text-accent-ink"}
    >
      <Options choices={choices} value={mode} onValueChange={(value) => screen.store.set({ mode: value })} />
    </OptionMenu>
  );
}

/**
 * The choice is not written to the store here but handed to `changeApprovalPolicy`. The button
 * shows the policy in the state, so it changes only once the state does.
 */
export function ApprovalMenu() {
  const t = useTranslate();
  const { screen } = useScreen();
  const policy = useScreenState((state) => state.approvalPolicy);
  // The SDK's list decides which policies appear. One added there also needs an icon in
  // `POLICY_ICONS` and two texts.
  const choices = workbenchApprovalPolicies.map((value) => ({
    value,
    label: t(`desktop.workbench.approval.${value}`),
    description: t(`desktop.workbench.approval.${value}.description`),
    icon: decorativeIcon(POLICY_ICONS[value], "text-muted"),
  }));
  return (
    <OptionMenu
      collapsible
      icon={POLICY_ICONS[policy]}
      label={t("desktop.workbench.approval.label")}
      current={t(`desktop.workbench.approval.${policy}`)}
      className="shrink-0"
    >
      <Options
        choices={choices}
        value={policy}
        onValueChange={(value) => void changeApprovalPolicy(screen, value)}
      />
    </OptionMenu>
  );
}

/**
 * Several connectors can be ticked in a row, hence the prevented default on select. Focus and
 * pointer entry fetch the list again, so that it is fresh by the time the user opens the menu.
 */
export function ConnectorMenu({ disabled }: { readonly disabled: boolean }) {
  const t = useTranslate();
  const { screen, props } = useScreen();
  // Ids that `data` no longer lists stay in the state. With two stored and one of them listed, the
  // button counts 1, and ticking a third stores all three. Until `data` arrives, every stored id
  // is counted.
  const selected = useScreenState((state) => state.mcpServerIds);
  const { data, refetch } = useQuery({
    key: ["workbench", "connectors"],
    // Gives undefined on a host without connectors. The menu then shows the same text as for an
    // empty list.
    load: async () => props.actions.mcpConnectors?.(),
  });
  const label = t("connectors.workbench.label");
  // The agent works without one that is gone or switched off, and has it again afterwards.
  const count = selected.filter((id) => !data || data.some((each) => each.id === id)).length;
  return (
    <OptionMenu
      collapsible
      icon={Plug}
      label={label}
      current={count > 0 ? `${label} ${count}` : label}
      disabled={disabled}
      className={count > 0 ? "shrink-0 text-accent-ink" : "shrink-0"}
      onFocus={refetch}
      onPointerEnter={refetch}
    >
      {data?.map(({ id, name }) => (
        <DropdownMenuCheckboxItem
          key={id}
          checked={selected.includes(id)}
          onSelect={(event) => event.preventDefault()}
          onCheckedChange={(on) =>
            screen.store.set({ mcpServerIds: on ? [...selected, id] : without(selected, id) })
          }
        >
          {name}
        </DropdownMenuCheckboxItem>
      ))}
      {!data?.length && <DropdownMenuLabel>{t("connectors.workbench.empty")}</DropdownMenuLabel>}
    </OptionMenu>
  );
}

/**
 * Provider and model together form the key, since two providers may offer a model of the same
 * name. A missing option gives "undefined/undefined", so no listed model is marked as chosen.
 */
const modelKey = (option: WorkbenchModelOption | undefined) => `${option?.provider}/${option?.model}`;

export function ModelMenu() {
  const t = useTranslate();
  const { screen, props } = useScreen();
  const { modelOptions, knowsModels, onConfigureModels } = props;
  const choice = useScreenState((state) => state.model);
  const current = chosenModel(modelOptions, choice);
  // Only an explicit false counts. If `knowsModels` is undefined, a missing model is put down to
  // the configuration and not to the network connection.
  const isUnknown = !current && knowsModels === false;
  // Filtering the SDK's list, not the model's, keeps the SDK's order. Without a current model
  // nothing passes, and the effort submenu is left out.
  const efforts = workbenchReasoningEfforts.filter((each) => current?.reasoningEfforts.includes(each));
  // A stored effort that the current model lacks is shown as "auto" but stays in the state, so it
  // shows again after a switch to a model that has it.
  const effort = useScreenState(
    ({ reasoningEffort }) => efforts.find((each) => each === reasoningEffort) ?? "auto",
  );
  const label = t("desktop.workbench.model.label");
  const effortLabel = t(`desktop.workbench.effort.${effort}`);

  // Looks the option up by its key instead of splitting the key, so a slash within a name cannot
  // cut it in the wrong place. A key without a match gives undefined, which clears the model in
  // the state and in the preferences alike.
  function choose(key: string) {
    const option = modelOptions.find((each) => modelKey(each) === key);
    const model = option && { provider: option.provider, model: option.model };
    screen.store.set({ model });
    screen.memory.preferences.set({ model });
  }

  // The button takes its name from the current option, then from the stored model if the options
  // are not known, and last from the general label. Any effort but "auto" is added after a dot.
  return (
    <OptionMenu
      data-guide="model"
      align="end"
      label={label}
      current={
        (current?.displayName ?? (isUnknown && choice ? plainModelName(choice.model) : undefined) ?? label) +
        (effort === "auto" ? "" : ` · ${effortLabel}`)
      }
    >
      <DropdownMenuLabel>
        {current
          ? label
          : t(isUnknown ? "common.error.networkConnection" : "desktop.workbench.error.modelConfiguration")}
      </DropdownMenuLabel>
      <Options
        choices={modelOptions.map((option) => ({ value: modelKey(option), label: option.displayName }))}
        value={modelKey(current)}
        onValueChange={choose}
      />
      {(efforts.length > 0 || onConfigureModels) && <DropdownMenuSeparator />}
      {efforts.length > 0 && (
        <DropdownMenuSub>
          <DropdownMenuSubTrigger>
            <span className="grow">{t("desktop.workbench.effort.label")}</span>
            <span className="text-muted">{effortLabel}</span>
          </DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            <Options
              choices={(["auto", ...efforts] as const).map((value) => ({
                value,
                label: t(`desktop.workbench.effort.${value}`),
              }))}
              value={effort}
              onValueChange={(value) =>
                screen.store.set({ reasoningEffort: value === "auto" ? undefined : value })
              }
            />
          </DropdownMenuSubContent>
        </DropdownMenuSub>
      )}
      {onConfigureModels && (
        <DropdownMenuItem icon={Settings2} onSelect={onConfigureModels}>
          {t("desktop.workbench.model.configure")}
        </DropdownMenuItem>
      )}
    </OptionMenu>
  );
}

export function ContextMeter() {
  const t = useTranslate();
  const format = useFormat();
  const usage = useScreenState((state) => selectedSession(state)?.contextUsage);
  if (!usage) return undefined;
  // `usedPercent` runs to 100 while the formatter is given a fraction: 42.4 is rounded to 42 and
  // passed as 0.42.
  const label = t("desktop.workbench.contextUsage", {
    percent: format.percent(Math.round(usage.usedPercent) / 100),
    used: format.compactNumber(usage.usedTokens),
    limit: format.compactNumber(usage.limitTokens),
  });
  // A `pathLength` of 100 lets the percentage serve as the dash length, so 42.4 fills a little
  // over two fifths of the ring, and the rotation makes the arc begin at the top. Ring and colour
  // use the unrounded value: 79.6 reads as 80% but keeps the normal colour, which changes from 80
  // on.
  return (
    <Tooltip content={label}>
      <span
        role="img"
        aria-label={label}
        tabIndex={0}
        className="flex h-7 shrink-0 items-center gap-1 rounded-md px-1.5 text-xs text-muted tabular-nums @max-md:hidden"
      >
        <svg viewBox="0 0 16 16" fill="none" strokeWidth="2.5" className="size-3.5 -rotate-90">
          <circle cx="8" cy="8" r="6" className="stroke-fill-strong" />
          <circle
            cx="8"
            cy="8"
            r="6"
            pathLength={100}
            strokeDasharray={`${usage.usedPercent} 100`}
            className={usage.usedPercent < 80 ? "stroke-accent-ink" : "stroke-warning-ink"}
          />
        </svg>
        <span>{format.percent(Math.round(usage.usedPercent) / 100)}</span>
      </span>
    </Tooltip>
  );
}
