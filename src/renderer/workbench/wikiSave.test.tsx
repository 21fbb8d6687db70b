/*
 * Follows "Add to wiki" from the click to the bridge call, for an agent's answer and for single
 * files. The real file actions run over a fake bridge whose functions record their arguments, and
 * the page is operated as a user would. The answer is saved first, which also opens the wiki
 * repository; the two file menus then rely on that repository being open.
 */
import { XLSX_MEDIA_TYPE } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { createTranslator } from "@corvane/localization";
import { FileMenu } from "@corvane/product-ui/preview/FileMenu.tsx";
import { ResourceScope } from "@corvane/product-ui/preview/resourceScope.tsx";
import { AgentMessage } from "@corvane/product-ui/transcript/messages.tsx";
import { ProducedFilesContext } from "@corvane/product-ui/transcript/SaveReplyButton.tsx";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, user, waitFor, within } from "../testing/page.tsx";
import { createPageStores } from "./actions/context.ts";
import { createFileActions } from "./actions/fileActions.ts";
import { createDesktopWorkbenchInitialization } from "./initialization.ts";

const id = crypto.randomUUID();
const local = { path: "/work", authorizationId: "grant", binding: "project" } as const;
/**
 * Same folder under another authorization. This difference alone decides the route: the local file
 * is added by its path, the remote one is saved through favorite by its attachment id.
 */
const remote = { ...local, authorizationId: "cloud-workbench-remote:s" };
/**
 * What `local` becomes in the bridge's arguments: its path as the directory, and its
 * authorizationId as the bookmark.
 */
const place = { directory: "/work", directoryBookmark: "grant" };

/**
 * Waits for the combobox before touching the name, as the repository is looked up first. Without a
 * name the proposed one stays. It returns once the dialog is gone, so that the next menu can be
 * opened.
 */
async function save(name?: string) {
  const dialog = within(await screen.findByRole("dialog"));
  await dialog.findByRole("combobox");
  if (name !== undefined) {
    await user.clear(dialog.getByRole("textbox"));
    await user.type(dialog.getByRole("textbox"), name);
  }
  await user.click(dialog.getByRole("button", { name: "Add to wiki" }));
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
}

test("answers become notes with their attachments, and files are copied from where they are", async () => {
  const addReplyToRepository = vi.fn((..._values: unknown[]) => ({ path: "Plan.md" }));
  const addFileToRepository = vi.fn((..._values: unknown[]) => ({ path: "r.md" }));
  const favorite = vi.fn((..._values: unknown[]) => ({ path: "r.md" }));
  // Listing fails until openRepository has run, which forces the first save through "Open a
  // folder". The flag then stays set for the later saves.
  let isOpen = false;
  const listWorkbenchWikiDirectories = async () => {
    if (!isOpen) throw new Error("DESKTOP_PERSONAL_WIKI_REPOSITORY_NOT_FOUND");
    return { repositoryId: "notes", repositoryName: "Notes" };
  };
  const fake = fakeBridge({
    workbench: {
      resourceVersion: ({ path }: { readonly path: string }) => {
        // This file was produced but can no longer be read, so its link must stay in the note as
        // written and bring no attachment.
        if (path === "moved.pdf") throw new Error("WORKBENCH_RESOURCE_UNAVAILABLE");
        return "1";
      },
    },
    personalWiki: {
      addReplyToRepository,
      addFileToRepository,
      favorite,
      listWorkbenchWikiDirectories,
      openRepository: () => {
        isOpen = true;
        return {};
      },
      queryRepository: () => ({ entries: [] }),
    },
  });
  const navigate = vi.fn(async (_route: string) => {});
  const actions = createFileActions({
    ...createPageStores(),
    bridge: fake.bridge,
    workspaceId: "w",
    actorId: "me",
    desktopOs: "linux",
    initialization: createDesktopWorkbenchInitialization(),
    navigate,
    t: createTranslator("en-US"),
  });
  const attachment = { id, name: "r.docx", mediaType: "application/msword", size: 1, path: "out/r.docx" };
  // An orchestration has given the second one to the agent.
  const text = `# Plan\n\nSee [the report](attachment://${id}) and [figures.csv](attachment://${crypto.randomUUID()}).

The offers: [sheet](out/All%20offers.xlsx), 见offers.pdf, [old](moved.pdf), [terms](https://a.example/terms.pdf).`;
  // The sheet is linked with %20 and must be matched to the path with a space. offers.pdf is only
  // mentioned, straight after a Chinese character. notes.txt is not mentioned, and "pdf" occurs
  // merely as the ending of other names, so neither may be attached. That leaves two of these
  // files beside the attachment itself.
  const produced = ["out/All offers.xlsx", "out/offers.pdf", "moved.pdf", "notes.txt", "pdf"].map((path) => ({
    id: path,
    path,
    change: "created" as const,
    updatedAt: 1,
  }));
  await show(
    <>
      <ResourceScope actions={actions} directory={local}>
        <ProducedFilesContext value={() => produced}>
          <AgentMessage
            message={{ kind: "agent-message", sequence: 1, at: 1, text, attachments: [attachment] }}
            streaming={false}
          />
        </ProducedFilesContext>
        <FileMenu file={{ path: attachment.path, attachment }} />
      </ResourceScope>
      <ResourceScope actions={actions} directory={remote}>
        <FileMenu file={{ path: "r.docx", attachment }} />
      </ResourceScope>
    </>,
    { ...fake, toasts: true },
  );
  // getByRole throws when nothing matches, so this line is a check: an attachment id that the
  // message does not list still shows as a button.
  screen.getByRole("button", { name: "figures.csv" });
  await user.click(screen.getByRole("button", { name: "Add to wiki" }));
  await user.click(await screen.findByRole("button", { name: "Open a folder" }));
  await save("Our plan");
  const { name, mediaType, path } = attachment;
  expect(addReplyToRepository).toHaveBeenCalledWith("w", "notes", {
    title: "Our plan",
    bodyMarkdown:
      "# Plan\n\nSee the report and figures.csv.\n\nThe offers: sheet, 见offers.pdf, [old](moved.pdf), [terms](https://a.example/terms.pdf).",
    parentPath: "",
    attachments: [
      { ...place, name, mediaType, path },
      { ...place, name: "All offers.xlsx", mediaType: XLSX_MEDIA_TYPE, path: "out/All offers.xlsx" },
      { ...place, name: "offers.pdf", mediaType: "application/pdf", path: "out/offers.pdf" },
    ],
  });
  await user.click(await screen.findByRole("button", { name: "Open" }));
  expect(navigate).toHaveBeenCalledWith("/wiki?repository=notes&path=Plan.md");
  // The menus come in page order, the local folder's first and the remote one's second.
  for (const menu of screen.getAllByRole("button", { name: /^More actions/ })) {
    await user.click(menu);
    await user.click(await screen.findByRole("menuitem", { name: "Add to wiki" }));
    await save();
  }
  // Comparing the whole call lists also proves that neither menu used the other's route and that
  // neither saved twice.
  expect(addFileToRepository.mock.calls).toEqual([["w", "notes", { ...place, name, path, parentPath: "" }]]);
  expect(favorite.mock.calls).toEqual([["w", id, name, { repositoryId: "notes", parentPath: "" }]]);
});
