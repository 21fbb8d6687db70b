/*
 * Renders the buttons in the header of the knowledge pages: a menu leading to the recycle bin and,
 * for managers, to the library settings, and an add menu with one item for each way of adding.
 * Picking a way turns the current route into a target and passes it to requestKnowledgeAddition.
 * Nothing is uploaded or created here; the request carries just the mode and the suggested place.
 */
import { knowledgePlace, knowledgeTabRoute } from "@corvane/client-sdk/knowledge/places.ts";
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import { routeParameter } from "@corvane/client-sdk/navigation/routes.ts";
import ChevronDown from "lucide-react/icons/chevron-down";
import FilePlus from "lucide-react/icons/file-plus";
import FileUp from "lucide-react/icons/file-up";
import Globe from "lucide-react/icons/globe";
import Settings from "lucide-react/icons/settings";
import Trash2 from "lucide-react/icons/trash-2";
import { decorativeIcon } from "../components/icon.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { requestKnowledgeAddition, type AddingMode } from "./adding/requests.ts";
import { useKnowledge, useKnowledgeBootstrap } from "./context.ts";

const ICONS = { files: FileUp, page: Globe, blank: FilePlus };
/**
 * The order here is the order of the menu items. Each value also picks its icon and its
 * translation key, so a new mode needs all three.
 */
const MODES = ["files", "page", "blank"] as const;

/** The page's own actions: what is added goes to the place on screen unless the member chooses another. */
export function KnowledgeActions() {
  const t = useTranslate();
  const { route, navigate } = useKnowledge();
  // Compared with true because the data is undefined until the bootstrap has arrived; until then
  // the settings item stays hidden.
  const canManage = useKnowledgeBootstrap().data?.capabilities.manageLibraries === true;
  function add(mode: AddingMode) {
    const place = knowledgePlace(route);
    // On a view with neither a personal nor a library place, such as search, this is undefined,
    // and the dialog falls back to the last target. A folder missing from the route becomes null,
    // not undefined.
    const libraryId =
      place.view === "personal" ? PERSONAL_LIBRARY : place.view === "libraries" ? place.id : undefined;
    requestKnowledgeAddition({ mode, libraryId, folderId: routeParameter(route, "folder") ?? null });
  }
  return (
    <>
      <ActionMenu size="default">
        <DropdownMenuItem icon={Trash2} onSelect={() => navigate(knowledgeTabRoute("recycle-bin"))}>
          {t("knowledgeCenter.recycleBin")}
        </DropdownMenuItem>
        {canManage && (
          <DropdownMenuItem icon={Settings} onSelect={() => navigate("/settings/knowledge")}>
            {t("knowledgeCenter.manageLibraries")}
          </DropdownMenuItem>
        )}
      </ActionMenu>
      <DropdownMenu>
        <DropdownMenuTrigger variant="primary">
          {t("common.add")}
          {decorativeIcon(ChevronDown)}
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          {MODES.map((mode) => (
            <DropdownMenuItem key={mode} icon={ICONS[mode]} onSelect={() => add(mode)}>
              {t(`knowledgeCenter.adding.mode.${mode}`)}
            </DropdownMenuItem>
          ))}
        </DropdownMenuContent>
      </DropdownMenu>
    </>
  );
}
