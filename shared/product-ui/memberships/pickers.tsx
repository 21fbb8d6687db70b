/*
 * Offers comboboxes for choosing a member, an organization or a position by id, and the choices
 * for a role field. Members and positions are searched on the server: typing changes the query
 * state, which is part of the query key and so loads another page. Organizations are already in
 * memory and are listed whole. Extra choices come first, and in the two searched pickers they and
 * the current choice are left out while a search is typed.
 */
import { flattenOrganizations } from "@corvane/client-sdk/memberships/organizationTree.ts";
import type {
  MemberDirectoryQuery,
  MemberPosition,
  WorkspaceMember,
} from "@corvane/client-sdk/memberships/records.ts";
import { useState, type ReactNode } from "react";
import { Combobox } from "../components/forms/Combobox.tsx";
import { ProductMemberAvatar } from "../components/identity/ProductMemberAvatar.tsx";
import { useMemberNames } from "../components/identity/memberDirectory.ts";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { MEMBERSHIPS, useOrganizationMembers } from "./context.ts";
import { roleLabel } from "../workspace/roleLabel.ts";
import type { Choice } from "../components/forms/choice.tsx";
import type { PickerProps } from "../components/forms/Select.tsx";

/** In all of them the empty string stands for no choice. */
interface IdPickerProps extends PickerProps {
  readonly value: string | undefined;
  readonly onValueChange: (id: string) => void;
  readonly trigger?: ReactNode;
  /** Listed first, such as "None". */
  readonly extraChoices?: readonly Choice[];
}

/** A server's page may lack the current choice, which the closed picker must still name. */
const withCurrent = (choices: readonly Choice[], current: Choice | undefined) =>
  !current || choices.some(({ value }) => value === current.value) ? choices : [current, ...choices];

/**
 * Also builds the choice for a current member of whom only the id and name are known, hence the
 * optional email.
 */
const memberChoice = (actorId: string, name: string, email?: string): Choice => ({
  value: actorId,
  label: name,
  description: email,
  icon: <ProductMemberAvatar actorId={actorId} label={name} size="tiny" />,
});

export function MemberPicker({
  filter,
  isDisabled,
  extraChoices = [],
  ...picker
}: IdPickerProps & {
  /**
   * Narrows the directory on the server, unlike isDisabled, which leaves a member listed but not
   * selectable.
   */
  readonly filter?: MemberDirectoryQuery;
  readonly isDisabled?: (member: WorkspaceMember) => boolean;
}) {
  const { loadMemberDirectoryPage } = useOrganizationMembers();
  const nameOf = useMemberNames();
  const [query, setQuery] = useState("");
  // The key names the filter and the query because load depends on both; without them a new search
  // could show an earlier one's members. Earlier results stay visible while the next page loads.
  const found = useQuery({
    key: [MEMBERSHIPS, "picker", filter, query],
    // The typed query comes after the spread and so replaces any query within the filter.
    load: () => loadMemberDirectoryPage({ ...filter, query, limit: 30 }),
    enabled: !picker.disabled,
    keepPrevious: true,
  });
  // Service accounts are dropped after loading, so a page of 30 may show fewer.
  const choices = (found.data?.items ?? [])
    .filter(({ role }) => role !== "SERVICE")
    .map((member) => ({
      ...memberChoice(member.actorId, member.displayName, member.email),
      disabled: isDisabled?.(member),
    }));
  // An empty value means no choice, so no member is added for it.
  const current = picker.value ? memberChoice(picker.value, nameOf(picker.value)) : undefined;
  // A search shows only its hits, so that neither "None" nor the current member appears as a false
  // match.
  const all = query ? choices : [...extraChoices, ...withCurrent(choices, current)];
  return <Combobox {...picker} choices={all} onSearch={setQuery} loading={found.isFetching} />;
}

/**
 * An organization being edited passes its own id as excludeId, which keeps it from being offered
 * as its own parent.
 */
export function OrganizationPicker({
  excludeId,
  extraChoices = [],
  ...picker
}: IdPickerProps & {
  /** Left out, with all below it. */
  readonly excludeId?: string | undefined;
}) {
  const { organizations } = useOrganizationMembers();
  // Built from the full list, before the exclusion. The parent's name serves as the description
  // and tells apart organizations with the same name.
  const names = new Map(organizations.map(({ id, name }) => [id, name]));
  const choices = flattenOrganizations(organizations.filter(({ id }) => id !== excludeId)).map(
    ({ organization: { id, name, parentId } }) => ({
      value: id,
      label: name,
      description: names.get(parentId ?? ""),
    }),
  );
  return <Combobox {...picker} choices={[...extraChoices, ...choices]} />;
}

/**
 * The caller supplies the whole initial position, because an id alone could not be named until a
 * page containing it had loaded.
 */
export function PositionPicker({
  initial,
  extraChoices = [],
  onValueChange,
  ...picker
}: IdPickerProps & { readonly initial: MemberPosition | undefined }) {
  const { loadPositionPage } = useOrganizationMembers();
  const [query, setQuery] = useState("");
  const toChoice = ({ id, name, code }: MemberPosition): Choice => ({
    value: id,
    label: name,
    description: code,
  });
  // Seeded once from `initial`, then kept up to date by the picker's own changes.
  const [current, setCurrent] = useState(initial && toChoice(initial));
  const found = useQuery({
    key: [MEMBERSHIPS, "positions", query],
    load: () => loadPositionPage(query),
    enabled: !picker.disabled,
    keepPrevious: true,
  });
  const choices = found.data?.items.map(toChoice) ?? [];
  return (
    <Combobox
      {...picker}
      choices={query ? choices : [...extraChoices, ...withCurrent(choices, current)]}
      onSearch={setQuery}
      loading={found.isFetching}
      onValueChange={(id) => {
        // Remembers the chosen position while its page is still loaded, since the next page may
        // lack it. An id not found there, such as that of an extra choice, leaves the remembered
        // one in place.
        setCurrent(choices.find(({ value }) => value === id) ?? current);
        onValueChange(id);
      }}
    />
  );
}

/**
 * Keeps the order of the given roles, and their type, so a field using these choices can only
 * yield one of them.
 */
export function useRoleChoices<Role extends string>(roles: readonly Role[]): Choice<Role>[] {
  const t = useTranslate();
  return roles.map((role) => ({ value: role, label: roleLabel(role, t) }));
}
