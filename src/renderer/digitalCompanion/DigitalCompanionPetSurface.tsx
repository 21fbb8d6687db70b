/*
 * Draws the companion's figure in its desktop window and passes drags, moves and requests to open
 * the chat or the application to the host. Move and open calls that fail are dropped silently.
 */
import { CompanionFigure } from "@corvane/product-ui/digitalCompanion/CompanionFigure.tsx";
import { use } from "react";
import { currentWorkspace } from "../../shared/identity/authState.ts";
import { AccountContext, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useCompanion } from "./useCompanion.ts";

const ignore = () => undefined;

function Pet() {
  const { digitalCompanion } = useBridge();
  const { id } = useWorkspace();
  const { data: companion } = useCompanion();
  // Covers both a snapshot that has not arrived and a companion that is switched off: nothing is
  // drawn.
  if (!companion?.enabled) return null;
  return (
    <CompanionFigure
      avatar={companion.avatar}
      name={companion.name}
      onDragging={digitalCompanion.setPetDragging}
      onMove={(position) => void digitalCompanion.movePet(id, position).catch(ignore)}
      onOpenChat={() => void digitalCompanion.openChat(id).catch(ignore)}
      onOpenApplication={() => void digitalCompanion.openApplication().catch(ignore)}
    />
  );
}

/** The page of the small window on the desktop. The host closes it when its member or workspace changes. */
export function DigitalCompanionPetSurface() {
  // Pet reads the workspace from context, so it mounts only once the account has a current one.
  return currentWorkspace(use(AccountContext)) ? <Pet /> : null;
}
