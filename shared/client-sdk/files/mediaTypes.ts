import { DOCUMENT_PREVIEW_MEDIA_TYPES } from "./documentPreview.ts";

export const UNKNOWN_MEDIA_TYPE = "application/octet-stream";

/** Turns a table of names by media type into a lookup by name. */
export const mediaTypeLookup = (table: Record<string, readonly string[]>): ReadonlyMap<string, string> =>
  new Map(Object.entries(table).flatMap(([type, names]) => names.map((name) => [name, type] as const)));

const byFileName = mediaTypeLookup({
  "application/json": [".babelrc", ".eslintrc", ".prettierrc", ".stylelintrc"],
  "text/plain": [
    ".dockerignore",
    ".editorconfig",
    ".eslintignore",
    ".gitattributes",
    ".gitconfig",
    ".gitignore",
    ".gitmodules",
    ".npmignore",
    ".npmrc",
    ".prettierignore",
    ".stylelintignore",
    ".yarnrc",
    "cargo.lock",
    "go.mod",
    "go.sum",
    "procfile",
    "yarn.lock",
  ],
  "text/x-groovy": ["jenkinsfile"],
  "text/x-makefile": ["gnumakefile", "justfile", "makefile"],
  "text/x-ruby": ["brewfile", "gemfile", "rakefile", "vagrantfile"],
  "text/x-starlark": ["build", "workspace"],
});

/** Office documents and Markdown are in the document preview table. */
const byExtension = mediaTypeLookup({
  "application/graphql": ["gql", "graphql"],
  "application/json": ["avsc", "ipynb", "json", "json5", "jsonc", "jsonl", "ndjson"],
  "application/pdf": ["pdf"],
  "application/sql": ["sql"],
  "application/toml": ["toml"],
  "application/xml": ["plist", "xml", "xsd", "xsl"],
  "application/yaml": ["yaml", "yml"],
  "application/zip": ["zip"],
  "audio/mp4": ["m4a"],
  "audio/mpeg": ["mp3"],
  "audio/ogg": ["ogg"],
  "audio/wav": ["wav"],
  "image/avif": ["avif"],
  "image/bmp": ["bmp"],
  "image/gif": ["gif"],
  "image/heic": ["heic"],
  "image/jpeg": ["jpeg", "jpg"],
  "image/png": ["png"],
  "image/webp": ["webp"],
  "text/asciidoc": ["adoc"],
  "text/css": ["css"],
  "text/csv": ["csv"],
  "text/html": ["htm", "html"],
  "text/javascript": ["cjs", "js", "mjs"],
  "text/jsx": ["jsx"],
  "text/plain": ["conf", "ini", "properties", "txt"],
  "text/tab-separated-values": ["tsv"],
  "text/tsx": ["tsx"],
  "text/typescript": ["cts", "mts", "ts"],
  "text/x-assembly": ["asm", "s"],
  "text/x-astro": ["astro"],
  "text/x-bat": ["bat", "cmd"],
  "text/x-bibtex": ["bib"],
  "text/x-c++hdr": ["hh", "hpp", "hxx"],
  "text/x-c++src": ["cc", "cpp", "cxx"],
  "text/x-chdr": ["h"],
  "text/x-clojure": ["clj", "cljc", "cljs", "edn"],
  "text/x-cmake": ["cmake"],
  "text/x-coffeescript": ["coffee", "litcoffee"],
  "text/x-csharp": ["cs", "csx"],
  "text/x-csrc": ["c"],
  "text/x-d": ["d"],
  "text/x-dart": ["dart"],
  "text/x-diff": ["diff", "patch"],
  "text/x-dockerfile": ["dockerfile"],
  "text/x-elixir": ["ex", "exs"],
  "text/x-elm": ["elm"],
  "text/x-erlang": ["erl", "hrl"],
  "text/x-fsharp": ["fs", "fsi", "fsx"],
  "text/x-go": ["go"],
  "text/x-groovy": ["gradle", "groovy"],
  "text/x-haskell": ["hs", "lhs"],
  "text/x-hcl": ["hcl", "tf", "tfvars"],
  "text/x-java-source": ["java"],
  "text/x-julia": ["jl"],
  "text/x-kotlin": ["kt", "kts"],
  "text/x-less": ["less"],
  "text/x-lua": ["lua"],
  "text/x-makefile": ["mk"],
  "text/x-nim": ["nim"],
  "text/x-nix": ["nix"],
  "text/x-objective-c": ["m"],
  "text/x-objective-c++": ["mm"],
  "text/x-ocaml": ["ml", "mli"],
  "text/x-pascal": ["pas"],
  "text/x-perl": ["pl", "pm"],
  "text/x-php": ["php"],
  "text/x-powershell": ["ps1", "psd1", "psm1"],
  "text/x-prisma": ["prisma"],
  "text/x-protobuf": ["proto"],
  "text/x-python": ["py", "pyi", "pyw"],
  "text/x-r-source": ["r"],
  "text/x-rego": ["rego"],
  "text/x-rescript": ["res", "resi"],
  "text/x-rst": ["rst"],
  "text/x-ruby": ["rb"],
  "text/x-rust": ["rs"],
  "text/x-sass": ["sass"],
  "text/x-scala": ["scala"],
  "text/x-scss": ["scss"],
  "text/x-shellscript": ["bash", "fish", "sh", "zsh"],
  "text/x-solidity": ["sol"],
  "text/x-starlark": ["bazel", "bzl"],
  "text/x-svelte": ["svelte"],
  "text/x-swift": ["swift"],
  "text/x-systemverilog": ["sv"],
  "text/x-template": ["aspx", "cshtml", "jsp", "jspx", "razor", "vbhtml"],
  "text/x-tex": ["tex"],
  "text/x-vb": ["vb"],
  "text/x-verilog": ["v"],
  "text/x-vhdl": ["vhd", "vhdl"],
  "text/x-vue": ["vue"],
  "text/x-zig": ["zig"],
  "video/mp4": ["mp4"],
  "video/quicktime": ["mov"],
  "video/webm": ["webm"],
});

/** The media type of a file by its name alone: never by its content, or by what a page or agent claims. */
export function workbenchAttachmentMediaType(fileName: string): string {
  const documentType = DOCUMENT_PREVIEW_MEDIA_TYPES.get(
    fileName.slice(fileName.lastIndexOf(".") + 1).toLowerCase(),
  );
  if (documentType) return documentType;
  const name = fileName.slice(fileName.search(/[^\\/]*$/)).toLowerCase();
  if (/^\.env(?:\..+)?$/.test(name)) return "text/plain";
  if (/^(?:docker|container)file(?:\..+)?$/.test(name)) return "text/x-dockerfile";
  const extension = /.\.([^.]+)$/.exec(name)?.[1] ?? "";
  return byFileName.get(name) ?? byExtension.get(extension) ?? UNKNOWN_MEDIA_TYPE;
}

/** The media type of an upload: the one that its name implies, else the fallback. */
export function attachmentUploadMediaType(fileName: string, fallback = UNKNOWN_MEDIA_TYPE): string {
  const mediaType = workbenchAttachmentMediaType(fileName);
  return mediaType === UNKNOWN_MEDIA_TYPE ? fallback : mediaType;
}
