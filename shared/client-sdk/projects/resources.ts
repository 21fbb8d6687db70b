import type { MessageKey } from "@corvane/localization";

export const MAX_RESOURCE_REFERENCE = 2048;

export function projectResourceReferenceError(type: string, reference: string): MessageKey | undefined {
  const text = reference.trim();
  if (text === "") return "projects.resources.validation.referenceRequired";
  if (text.length > MAX_RESOURCE_REFERENCE || !["DOCUMENT", "REPOSITORY", "URL"].includes(type))
    return "projects.resources.validation.referenceInvalid";
  if (type === "DOCUMENT") return undefined;
  const url = URL.parse(text);
  const isValid =
    url && ["https:", "http:", "file:"].includes(url.protocol) && !url.username && !url.password;
  return isValid ? undefined : "projects.resources.validation.urlInvalid";
}
