/*
 * Renders the controls that set where a new task runs and, for a local task, which folder it works
 * in. Both menus take the current choice from the screen state and hand a new one to
 * `choosePlace`, so neither keeps state of its own. Picking a location passes an undefined
 * directory along, while picking a folder passes the location "local" with it. The folder control
 * appears only while the location is local and the host supplies `pickDirectory`.
 */
import Cloud from "lucide-react/icons/cloud";
import Folder from "lucide-react/icons/folder";
import FolderOpen from "lucide-react/icons/folder-open";
import Laptop from "lucide-react/icons/laptop";
import { Button } from "../../components/buttons/Button.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../components/overlays/DropdownMenu.tsx";
import { useStore } from "../../data/store.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { cloudRefusal } from "../cloudRefusal.ts";
import { useScreen, useScreenState } from "../state/screen.ts";
import { folderName, groupTasks, projectDirectory } from "../state/sessions.ts";
import { choosePlace, pickFolder } from "../state/workingDirectory.ts";
import { OptionMenu, Options } from "./OptionMenu.tsx";

function FolderMenu() {
  const t = useTranslate();
  const { screen } = useScreen();
  // A directory with another binding counts as no folder here, so the menu then shows the label of
  // `none`.
  const current = useScreenState(({ directory }) => (directory?.binding === "project" ? directory.path : ""));
  const busy = useScreenState((state) => state.busy);
  const sessions = useScreenState((state) => state.sessions);
  const preferences = useStore(screen.memory.preferences, (state) => state);
  // While `sessions` is undefined, the grouping runs on an empty list.
  const projects = groupTasks(sessions ?? [], preferences).projects.map(({ path }) => path);
  const label = t("desktop.workbench.directory.choose");
  // With no project to list and no folder chosen, there is nothing to pick from, so a plain button
  // opens the folder picker directly. A chosen folder is enough to bring the menu in, because the
  // user then needs the entry that gives it up.
  if (projects.length === 0 && !current) {
    return (
      <Button
        data-guide="directory"
        tone="ghost"
        size="compact"
        icon={FolderOpen}
        busy={busy}
        className="px-2 font-normal"
        onClick={() => void pickFolder(screen)}
      >
        {label}
      </Button>
    );
  }
  // Choosing this entry reaches `choosePlace` as an undefined directory, which is how a chosen
  // folder is dropped again.
  const none = {
    value: "",
    label: t("desktop.workbench.directory.none"),
    description: t("desktop.workbench.directory.noneDescription"),
  };
  return (
    <OptionMenu
      data-guide="directory"
      icon={Folder}
      label={label}
      current={current ? folderName(current) : none.label}
      title={current}
      busy={busy}
      className={current && "text-ink"}
    >
      <DropdownMenuItem icon={FolderOpen} onSelect={() => void pickFolder(screen)}>
        {t("desktop.workbench.directory.browse")}
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <Options
        choices={[
          ...projects.map((path) => ({ value: path, label: folderName(path), description: path })),
          none,
        ]}
        value={current}
        onValueChange={(path) =>
          void choosePlace(screen, {
            executionLocation: "local",
            directory: path ? projectDirectory(path) : undefined,
          })
        }
      />
    </OptionMenu>
  );
}

/** Where a new task works. That cannot change once it has begun. */
export function PlaceMenus() {
  const t = useTranslate();
  const { screen, props } = useScreen();
  // A host that names no locations, or just one, gets no location menu. The folder menu depends on
  // the location in the state instead.
  const { executionLocations = [], isCloudRefused = false } = props;
  const location = useScreenState((state) => state.executionLocation);
  return (
    <div className="flex items-center gap-1 px-1.5 pt-1.5 pb-1">
      {executionLocations.length > 1 && (
        <OptionMenu
          icon={location === "cloud" ? Cloud : Laptop}
          label={t("desktop.workbench.execution.label")}
          current={t(`desktop.workbench.execution.${location}`)}
        >
          <Options
            choices={executionLocations.map((value) => ({
              value,
              label: t(`desktop.workbench.execution.${value}`),
              ...(isCloudRefused && value === "cloud" && cloudRefusal(t)),
            }))}
            value={location}
            onValueChange={(executionLocation) =>
              void choosePlace(screen, { executionLocation, directory: undefined })
            }
          />
        </OptionMenu>
      )}
      {location === "local" && props.actions.pickDirectory && <FolderMenu />}
    </div>
  );
}
