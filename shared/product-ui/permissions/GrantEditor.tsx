import {
  grantSubjectKey,
  PERMISSION_LEVELS,
  type PermissionGrant,
  type PermissionLevel,
} from "@corvane/client-sdk/agents/permissions.ts";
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
import { Select } from "../components/forms/Select.tsx";
import { useMemberNames } from "../components/identity/memberDirectory.ts";
import { ProductMemberAvatar } from "../components/identity/ProductMemberAvatar.tsx";
import { useMemberChoices } from "../components/identity/useMemberChoices.tsx";
import { decorativeIcon, type Icon } from "../components/icon.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

export interface GrantEditorProps {
  readonly grants: readonly PermissionGrant[];
  readonly onChange: (grants: readonly PermissionGrant[]) => void;
  readonly ownerId?: string | undefined;
  readonly organizations?: readonly { readonly id: string; readonly name: string }[] | undefined;
  readonly disabled?: boolean;
}

const MAX_GRANTS = 100;

const glyph = (icon: Icon) => (
  <span className="grid size-6 shrink-0 place-items-center rounded-full bg-fill text-muted">
    {decorativeIcon(icon, "size-3.5")}
  </span>
);

const Row = ({
  leading,
  name,
  children,
}: {
  readonly leading: ReactNode;
  readonly name: string;
  readonly children: ReactNode;
}) => (
  <li className="flex min-h-12 items-center gap-2.5 px-3 py-1.5">
    {leading}
    <span className="mr-auto truncate">{name}</span>
    {children}
  </li>
);

/** Who may see, use and manage an agent, a digital employee or a squad. Keep it out of a `Field`. */
export function GrantEditor({
  grants,
  onChange,
  ownerId,
  organizations = [],
  disabled = false,
}: GrantEditorProps) {
  const t = useTranslate();
  const nameOf = useMemberNames();
  const members = useMemberChoices();
  const levels = PERMISSION_LEVELS.map((value) => ({
    value,
    label: t(`permissions.level.${value}`),
    description: t(`permissions.levelHint.${value}`),
  }));
  const replace = (old: PermissionGrant, ...next: PermissionGrant[]) =>
    onChange(grants.flatMap((grant) => (grant === old ? next : [grant])));

  const shared = grants.find(({ subjectType }) => subjectType === "WORKSPACE");
  const named = grants.filter((grant) => grant.subjectType !== "WORKSPACE");
  const share = (level: PermissionLevel | "") =>
    onChange(level === "" ? named : [{ subjectType: "WORKSPACE", level }, ...named]);

  // A stored grant still shows as what it is.
  const sharedLevels = levels.filter(({ value }) => value !== "MANAGE" || shared?.level === value);
  const isFull = grants.length >= MAX_GRANTS;

  const taken = new Set([...grants.map(grantSubjectKey), `MEMBER:${ownerId}`]);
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
  function add(key: string) {
    const [type, subjectId = ""] = key.split(":");
    onChange([
      ...grants,
      { subjectType: type === "MEMBER" ? type : "ORGANIZATION", subjectId, level: "USE" },
    ]);
  }

  const memberRow = (actorId: string) => {
    const name = nameOf(actorId, t("permissions.formerMember"));
    return { name, leading: <ProductMemberAvatar actorId={actorId} label={name} size="small" /> };
  };
  const organizationRow = (id: string) => ({
    name: organizations.find((each) => each.id === id)?.name ?? t("permissions.unknownOrganization"),
    leading: glyph(Building),
  });

  return (
    <div data-slot="grant-editor">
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
            disabled={disabled || (isFull && !shared)}
            value={shared?.level ?? ""}
            choices={[{ value: "" as const, label: t("permissions.level.NONE") }, ...sharedLevels]}
            onValueChange={share}
          />
        </Row>
        {named.map((grant) => {
          const row = (grant.subjectType === "MEMBER" ? memberRow : organizationRow)(grant.subjectId);
          return (
            <Row key={grantSubjectKey(grant)} {...row}>
              {grant.subjectType === "ORGANIZATION" && (
                <Checkbox
                  className="shrink-0 text-sm text-muted"
                  disabled={disabled}
                  checked={grant.includeDescendants !== false}
                  onCheckedChange={(includeDescendants) => replace(grant, { ...grant, includeDescendants })}
                >
                  {t("permissions.includeDescendants")}
                </Checkbox>
              )}
              {!disabled && (
                <IconButton
                  size="compact"
                  icon={X}
                  label={t("permissions.remove", { name: row.name })}
                  onClick={() => replace(grant)}
                />
              )}
              <Select
                aria-label={row.name}
                className="w-36 shrink-0"
                size="compact"
                disabled={disabled}
                value={grant.level}
                choices={levels}
                onValueChange={(level) => replace(grant, { ...grant, level })}
              />
            </Row>
          );
        })}
      </ul>
      {!disabled && isFull && (
        <p className="mt-2 text-sm text-muted">{t("permissions.limit", { limit: MAX_GRANTS })}</p>
      )}
      {!disabled && !isFull && (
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
