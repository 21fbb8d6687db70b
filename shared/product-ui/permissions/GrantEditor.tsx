/*
 * Edits a list of grants as rows, one subject each with a level. The editor keeps no draft: every
 * render derives the rows from `grants`, and every edit goes through `commit`, which turns the
 * rows back into grants and hands the whole list to `onChange`. The parent must pass that list
 * back in for the edit to show. The workspace has a fixed row, and members and organizations are
 * added or removed below it.
 */
import {
  GRANT_ACTIONS,
  grantRowsFromPermissions,
  MAX_GRANTS,
  permissionsFromGrantRows,
  validateGrantRows,
  type GrantAction,
  type GrantRow,
  type GrantTarget,
} from "@corvane/client-sdk/agents/grantRows.ts";
import type { PermissionGrant } from "@corvane/client-sdk/agents/permissions.ts";
import Building from "lucide-react/icons/building-2";
import Globe from "lucide-react/icons/globe";
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import type { ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { Combobox } from "../components/forms/Combobox.tsx";
import { FieldHelpPopover } from "../components/forms/FieldHelpPopover.tsx";
import { FormError } from "../components/forms/FormError.tsx";
import { Select } from "../components/forms/Select.tsx";
import { useMemberNames } from "../components/identity/memberDirectory.ts";
import { ProductMemberAvatar } from "../components/identity/ProductMemberAvatar.tsx";
import { useMemberChoices } from "../components/identity/useMemberChoices.tsx";
import { decorativeIcon, type Icon } from "../components/icon.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

export interface GrantEditorProps {
  readonly grants: readonly PermissionGrant[];
  /**
   * Gets the complete new list, not a difference, and gets it even when the rows are invalid.
   */
  readonly onChange: (grants: readonly PermissionGrant[]) => void;
  /**
   * Shown as a fixed row without controls, and kept out of the choices for new grants.
   */
  readonly ownerId?: string | undefined;
  readonly organizations?: readonly { readonly id: string; readonly name: string }[] | undefined;
  readonly disabled?: boolean;
}

/**
 * Rows made here have no `key`; `grantRowsFromPermissions` supplies one when the grants come back.
 */
type EditedRow = Omit<GrantRow, "key">;

/** A row's picker shows its strongest action, which brings those before it. */
const rowOf = (target: GrantTarget, strongest: GrantAction): EditedRow => ({
  targets: [target],
  actions: GRANT_ACTIONS.slice(0, GRANT_ACTIONS.indexOf(strongest) + 1),
});

const glyph = (icon: Icon) => (
  <span className="grid size-6 shrink-0 place-items-center rounded-full bg-fill text-muted">
    {decorativeIcon(icon, "size-3.5")}
  </span>
);

const Row = ({
  leading,
  name,
  detail,
  children,
}: {
  readonly leading: ReactNode;
  readonly name: string;
  readonly detail?: ReactNode;
  readonly children: ReactNode;
}) => (
  <li className="flex min-h-12 items-center gap-2.5 px-3 py-1.5">
    {leading}
    <div className="mr-auto min-w-0">
      <div className="truncate">{name}</div>
      {detail}
    </div>
    {children}
  </li>
);

/** The name of whom a grant is for. */
export function useSubjectName(organizations: GrantEditorProps["organizations"] = []) {
  const t = useTranslate();
  const nameOf = useMemberNames();
  // The workspace needs no id. A member or organization that can't be found gets a fallback name,
  // so its grant can still be seen and removed.
  return ({ kind, id }: Pick<GrantTarget, "kind" | "id">): string => {
    if (kind === "WORKSPACE") return t("permissions.everyone");
    if (kind === "MEMBER") return nameOf(id, t("permissions.formerMember"));
    return organizations.find((each) => each.id === id)?.name ?? t("permissions.unknownOrganization");
  };
}

/** Who may use and manage an agent, a digital employee or a squad. Keep it out of a `Field`. */
export function GrantEditor({
  grants,
  onChange,
  ownerId,
  organizations = [],
  disabled = false,
}: GrantEditorProps) {
  const t = useTranslate();
  const nameOf = useSubjectName(organizations);
  const members = useMemberChoices();
  // `GRANT_ACTIONS` must run from weakest to strongest, because `rowOf` takes everything up to the
  // chosen action and the pickers read the last one as the level.
  const levels = GRANT_ACTIONS.map((value) => ({
    value,
    label: t(`permissions.level.${value}`),
    description: t(`permissions.levelHint.${value}`),
  }));
  const rows = grantRowsFromPermissions(grants);
  // The result brings up the message and, at `limit`, takes away the button for adding. It doesn't
  // hold back an edit, so an invalid list can be corrected one row at a time.
  const validation = validateGrantRows(rows);
  // Denials have no row, and must outlast an edit of the rows.
  const commit = (next: readonly EditedRow[]) =>
    onChange([...permissionsFromGrantRows(next), ...grants.filter(({ effect }) => effect === "DENY")]);
  // Finds the row by identity, so `old` must come from this render's `rows`. With no `next` the
  // row is removed; with one it is swapped in the same place.
  const replace = (old: GrantRow, ...next: EditedRow[]) =>
    commit(rows.flatMap((row) => (row === old ? next : [row])));

  const entries = rows.flatMap((row) => row.targets.map((target) => ({ row, target })));
  // The workspace's row is taken out of the named ones and drawn by itself, so it stands there
  // even when no grant exists.
  const shared = entries.find(({ target }) => target.kind === "WORKSPACE")?.row;
  // The last action is the strongest. An empty string means that the workspace has no grant, and
  // it is also the value of the choice `NONE`.
  const sharedLevel = shared?.actions.at(-1) ?? "";
  const named = entries.filter(({ row }) => row !== shared);
  // Drops the old workspace row first, so there is never a second one. An empty level stops there;
  // `READ` puts a new row with that action ahead of the others.
  function share(level: GrantAction | "") {
    const others = rows.filter((row) => row !== shared);
    commit(level === "" ? others : [rowOf({ kind: "WORKSPACE", id: "" }, level), ...others]);
  }

  // A stored grant still shows as what it is.
  const sharedLevels = levels.filter(({ value }) => value === "READ" || value === sharedLevel);

  // Keys join kind and id, so a member and an organization with the same id don't hide each other.
  // The owner is included because the fixed row already shows them.
  const taken = new Set([...named.map(({ target }) => `${target.kind}:${target.id}`), `MEMBER:${ownerId}`]);
  const candidates = [
    ...organizations.map(({ id, name }) => ({
      value: `ORGANIZATION:${id}`,
      label: name,
      group: t("permissions.organizations"),
    })),
    ...members.map((member) => ({
      ...member,
      value: `MEMBER:${member.value}`,
      group: t("permissions.members"),
    })),
  ].filter(({ value }) => !taken.has(value));
  // A new subject starts at the weakest level: `MEMBER:bob` becomes a row for the member `bob`
  // with `READ` alone. The kind is compared, not cast, which narrows the string to the allowed
  // values.
  function add(key: string) {
    const [kind, id = ""] = key.split(":");
    commit([...rows, rowOf({ kind: kind === "MEMBER" ? kind : "ORGANIZATION", id }, "READ")]);
  }

  // Returns the props that `Row` needs at its start, so the owner and a named member look alike.
  // `organizationRow` has the same shape, which lets one expression choose between them.
  const memberRow = (actorId: string) => {
    const name = nameOf({ kind: "MEMBER", id: actorId });
    return { name, leading: <ProductMemberAvatar actorId={actorId} label={name} size="small" /> };
  };
  const organizationRow = (id: string) => ({
    name: nameOf({ kind: "ORGANIZATION", id }),
    leading: glyph(Building),
  });

  return (
    <div data-slot="grant-editor">
      <FormError
        className="mb-2"
        text={
          validation === "valid" ? undefined : t(`permissions.invalid.${validation}`, { limit: MAX_GRANTS })
        }
      />
      <ul className="divide-y divide-line rounded-lg border border-line bg-surface">
        {ownerId && (
          <Row {...memberRow(ownerId)}>
            <span className="text-sm text-muted">{t("permissions.owner")}</span>
          </Row>
        )}
        <Row leading={glyph(Globe)} name={t("permissions.everyone")}>
          <FieldHelpPopover label={t("permissions.everyone")} content={t("permissions.everyoneHelp")} />
          <Select
            aria-label={t("permissions.everyone")}
            className="w-36"
            size="compact"
            disabled={disabled}
            value={sharedLevel}
            choices={[{ value: "" as const, label: t("permissions.level.NONE") }, ...sharedLevels]}
            onValueChange={share}
          />
        </Row>
        {named.map(({ row, target }) => {
          const subject = (target.kind === "MEMBER" ? memberRow : organizationRow)(target.id);
          // An organization also has a box for its descendants, ticked unless `includeDescendants`
          // is `false`, so a missing value counts as ticked. Ticking keeps the row's actions, and
          // choosing a level keeps the target with its box. While disabled, the button for
          // removing is gone and the pickers stay to be read.
          return (
            <Row
              key={row.key}
              {...subject}
              detail={
                target.kind === "ORGANIZATION" && (
                  <Checkbox
                    className="text-sm text-muted"
                    disabled={disabled}
                    checked={target.includeDescendants !== false}
                    onCheckedChange={(includeDescendants) =>
                      replace(row, { ...row, targets: [{ ...target, includeDescendants }] })
                    }
                  >
                    {t("permissions.includeDescendants")}
                  </Checkbox>
                )
              }
            >
              {!disabled && (
                <IconButton
                  size="compact"
                  icon={X}
                  label={t("permissions.remove", { name: subject.name })}
                  onClick={() => replace(row)}
                />
              )}
              <Select
                aria-label={subject.name}
                className="w-36 shrink-0"
                size="compact"
                disabled={disabled}
                value={row.actions.at(-1)}
                choices={levels}
                onValueChange={(level) => replace(row, rowOf(target, level))}
              />
            </Row>
          );
        })}
      </ul>
      {!disabled && validation !== "limit" && (
        <Combobox
          aria-label={t("permissions.add")}
          value={undefined}
          choices={candidates}
          onValueChange={add}
          trigger={
            <Button tone="ghost" icon={Plus} className="mt-2 text-muted">
              {t("permissions.add")}
            </Button>
          }
        />
      )}
    </div>
  );
}
