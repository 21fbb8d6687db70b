const FILE_LINK = /\[((?:\\.|[^\\\]]){1,300})\]\(attachment:\/\/([\da-f-]{36})\)/gi;

/** The platform's files that a text links to, by the names that it gives them. */
export const linkedFiles = (text: string): { readonly id: string; readonly name: string }[] =>
  Array.from(text.matchAll(FILE_LINK), ([, name = "", id = ""]) => ({
    id: id.toLowerCase(),
    name: name.replace(/\\([[\]])/g, "$1"),
  }));
