import type { FileTexts } from "../../os/dialogs/contract.ts";
import { element } from "./elements.ts";

/** A small prompt over the file dialog. Resolves with whether it was confirmed. */
function question(
  texts: FileTexts,
  action: string,
  ...content: readonly (Node | string)[]
): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const cancel = element("button", { type: "button" }, texts["shell.files.cancel"]);
  const form = element(
    "form",
    { method: "dialog" },
    ...content,
    element("footer", {}, cancel, element("button", { value: "confirmed", className: "primary" }, action)),
  );
  const box = element("dialog", { className: "question" }, form);
  cancel.onclick = () => box.close();
  // The keys pressed here are not for the dialog below.
  box.onkeydown = (event) => event.stopPropagation();
  box.onclose = () => {
    box.remove();
    resolve(box.returnValue === "confirmed");
  };
  document.body.append(box);
  box.showModal();
  return promise;
}

export function confirmReplacement(texts: FileTexts, name: string): Promise<boolean> {
  return question(
    texts,
    texts["shell.files.replace"],
    element(
      "h2",
      {},
      texts["shell.files.replaceQuestion"].replace("{name}", () => name),
    ),
    element("p", {}, texts["shell.files.replaceDetail"]),
  );
}

/** The name of a new folder; none when the user thought better of it. */
export async function askName(texts: FileTexts): Promise<string | undefined> {
  const input = element("input", {
    value: texts["shell.files.newFolder"],
    ariaLabel: texts["shell.files.name"],
    required: true,
    spellcheck: false,
    onfocus: () => input.select(),
  });
  input.autofocus = true;
  const confirmed = await question(
    texts,
    texts["shell.files.create"],
    element("h2", {}, texts["shell.files.newFolder"]),
    input,
  );
  return (confirmed && input.value.trim()) || undefined;
}
