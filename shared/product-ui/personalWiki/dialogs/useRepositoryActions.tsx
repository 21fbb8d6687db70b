/*
 * Turns the page's repository callbacks into ready-made handlers, a menu and a dialog, so that the
 * caller only has to place them. Opening, switching and removing run through the shared guard,
 * while creating merely mounts a name dialog that submits to the page's own callback. The returned
 * fields and the menu share one set of handlers.
 */
import { useMemo, useState } from "react";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useStableCallbacks } from "../../data/useStableCallback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { PersonalWikiPageProps } from "../screen.ts";
import { RepositoryMenu } from "../tree/RepositoryMenu.tsx";
import type { PersonalWikiRepository } from "../types.ts";
import { useGuardedAction } from "../useGuardedAction.ts";
import { NameDialog } from "./NameDialog.tsx";

/** Opening, creating, switching and removing wikis. */
export function useRepositoryActions(props: PersonalWikiPageProps) {
  const [t, confirm, guard] = [useTranslate(), useConfirm(), useGuardedAction()];
  const [isCreating, setCreating] = useState(false);

  // A declined confirmation ends here without a call to the page. The name serves only the
  // question; the page gets the id.
  async function remove({ id, name }: PersonalWikiRepository): Promise<void> {
    const isConfirmed = await confirm({
      title: t("personalWiki.removeRepositoryTitle", { name }),
      description: t("personalWiki.removeRepositoryDescription"),
      confirmLabel: t("common.remove"),
    });
    if (isConfirmed) await guard(() => props.onRemoveRepository(id));
  }

  // The menu's memo depends on this object, so a new identity on each render would build the menu
  // anew each time.
  const actions = useStableCallbacks({
    onSelect: (id: string) => void guard(() => props.onSelectRepository(id)),
    onOpen: () => void guard(props.onOpenRepository),
    onCreate: () => setCreating(true),
    onRemove: (repository: PersonalWikiRepository) => void remove(repository),
  });
  return {
    open: actions.onOpen,
    create: actions.onCreate,
    remove: actions.onRemove,
    menu: useMemo(() => <RepositoryMenu snapshot={props.snapshot} {...actions} />, [props.snapshot, actions]),
    dialog: isCreating && (
      <NameDialog
        title={t("personalWiki.createRepository")}
        submitLabel={t("common.create")}
        onSubmit={props.onCreateRepository}
        onClose={() => setCreating(false)}
      />
    ),
  };
}
