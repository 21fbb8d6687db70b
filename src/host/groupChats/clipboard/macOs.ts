/*
 * Runs two JavaScript scripts through osascript, one that fills the general pasteboard and one
 * that lists the files on it. A write sends its payload as JSON on standard input. The script
 * builds all items first and clears the pasteboard just before committing them, so a payload that
 * can't be built leaves the earlier contents in place. A read prints a JSON array of paths, which
 * the caller has to parse.
 */
import { executeFile } from "../../processes/programs.ts";
import { writeNativeClipboard } from "./nativeWrite.ts";

const OSASCRIPT = "/usr/bin/osascript";
const inJavaScript = (script: string) => ["-l", "JavaScript", "-e", script];

/** Reports the step that failed, and neither texts nor paths. */
export const macWorkMessageClipboardScript = `
function run() {
  let stage = "IMPORT";
  const accept = (accepted) => {
    if (!accepted) throw new Error("WORK_MESSAGE_CLIPBOARD_WRITE_FAILED");
  };
  try {
    ObjC.import("AppKit");
    ObjC.import("Foundation");
    stage = "PAYLOAD";
    const input = $.NSFileHandle.fileHandleWithStandardInput.readDataToEndOfFile;
    const payload = JSON.parse($.NSString.alloc.initWithDataEncoding(input, $.NSUTF8StringEncoding).js);
    const board = $.NSPasteboard.generalPasteboard;
    const first = $.NSPasteboardItem.alloc.init;
    const items = $.NSMutableArray.arrayWithObject(first);
    stage = "TEXT";
    accept(first.setStringForType($(payload.text), $.NSPasteboardTypeString));
    stage = "HTML";
    accept(first.setStringForType($(payload.html), $.NSPasteboardTypeHTML));
    payload.paths.forEach((path, index) => {
      stage = "FILE_URL_CREATE";
      const url = $.NSURL.fileURLWithPath($(path));
      stage = "FILE_URL_WRITE";
      const item = index === 0 ? first : $.NSPasteboardItem.alloc.init;
      accept(item.setStringForType(url.absoluteString, $.NSPasteboardTypeFileURL));
      if (index > 0) items.addObject(item);
    });
    stage = "PNG";
    if (payload.png) {
      const png = $.NSData.alloc.initWithBase64EncodedStringOptions($(payload.png), 0);
      accept(first.setDataForType(png, $("public.png")));
    }
    stage = "CLEAR";
    board.clearContents;
    stage = "COMMIT";
    accept(board.writeObjects(items));
  } catch (failure) {
    const kinds = ["Error", "TypeError", "ReferenceError", "SyntaxError", "RangeError"];
    const kind = kinds.includes(failure && failure.name) ? failure.name : "NativeError";
    const number = failure && Number.isInteger(failure.errorNumber) ? failure.errorNumber : 0;
    const line = $("CVN_CLIPBOARD_FAILURE=" + stage + ":" + kind + ":" + number + "\\n");
    $.NSFileHandle.fileHandleWithStandardError.writeData(line.dataUsingEncoding($.NSUTF8StringEncoding));
    throw failure;
  }
}
`;

/**
 * Each item's file URL is tried first, and the older list of file names serves only when no item
 * gave a path. Objective-C's nil arrives as a wrapper object that is truthy, hence the isNil()
 * tests. Without any files the script prints [].
 */
export const macClipboardFilePathsScript = `
function run() {
  ObjC.import("AppKit");
  const board = $.NSPasteboard.generalPasteboard;
  const paths = [];
  const items = board.pasteboardItems;
  for (let index = 0; !items.isNil() && index < items.count; index += 1) {
    const address = items.objectAtIndex(index).stringForType($.NSPasteboardTypeFileURL);
    const url = address.isNil() ? undefined : $.NSURL.URLWithString(address);
    if (url && !url.isNil() && url.isFileURL) paths.push(url.path.js);
  }
  if (paths.length === 0) {
    const names = board.propertyListForType($("NSFilenamesPboardType"));
    if (!names.isNil()) paths.push(...ObjC.deepUnwrap(names));
  }
  return JSON.stringify(paths);
}
`;

/**
 * The script reads these fields by name from the parsed JSON, so a renamed field has to change in
 * both places.
 */
export interface MacClipboardPayload {
  readonly text: string;
  readonly html: string;
  /**
   * The first path shares one pasteboard item with the text, the HTML and the PNG, and each
   * further path gets an item of its own.
   */
  readonly paths: readonly string[];
  /** In Base64. */
  readonly png?: string | undefined;
}

/**
 * Rejects when osascript ends with anything but 0. The script rethrows its failure after printing
 * the stage to standard error, so the error can name that stage.
 */
export const writeMacClipboard = (payload: MacClipboardPayload): Promise<void> =>
  writeNativeClipboard(OSASCRIPT, inJavaScript(macWorkMessageClipboardScript), payload);

export const readMacClipboardFiles = async (timeout: number): Promise<string> =>
  (await executeFile(OSASCRIPT, inJavaScript(macClipboardFilePathsScript), { windowsHide: true, timeout }))
    .stdout;
