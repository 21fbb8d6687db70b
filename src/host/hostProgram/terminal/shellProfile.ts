/** Puts directories on the PATH of the user's login shell on macOS. A line once written is never removed. */
import { appendFile, mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { readTextIfPresent } from "../../files/readText.ts";
import { requireCleanPath, type Variant } from "./options.ts";

const PROFILE_MARKERS = {
  production: "# Corvane Desktop：将用户级 CLI 加入 PATH。",
  development: "# Corvane Dev Desktop：将开发 CLI 加入 PATH。",
};

function profileOf(home: string, shell: string): { file: string; isFish: boolean } {
  requireCleanPath(home, "DESKTOP_CLI_HOME_INVALID");
  const isFish = shell.trim().endsWith("/fish");
  const posixProfile = shell.trim().endsWith("/bash") ? ".bash_profile" : ".zprofile";
  return { file: path.join(home, isFish ? ".config/fish/conf.d/corvane.fish" : posixProfile), isFish };
}

/** A marker whose line the user has edited or removed is left alone. */
async function ensureBlock(file: string, marker: string, line: string, outdatedLine = line): Promise<true> {
  const profile = (await readTextIfPresent(file)) ?? "";
  const block = `${marker}\n${line}\n`;
  if (profile.split(/\r?\n/).includes(marker)) {
    const migrated = profile.replace(`${marker}\n${outdatedLine}\n`, () => block);
    // Written in place: the profile may be a link into the user's own repository.
    if (migrated !== profile) await writeFile(file, migrated);
    return true;
  }
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  await appendFile(file, profile && !profile.endsWith("\n") ? `\n${block}` : block, { mode: 0o600 });
  return true;
}

export async function ensureMacUserCliPath(
  home: string,
  shell = "/bin/zsh",
  variant: Variant = "production",
): Promise<boolean> {
  const { file, isFish } = profileOf(home, shell);
  const directory = variant === "production" ? "$HOME/.local/bin" : "$HOME/.local/corvane-dev/bin";
  const line = isFish ? `fish_add_path --prepend "${directory}"` : `export PATH="${directory}:$PATH"`;
  return ensureBlock(file, PROFILE_MARKERS[variant], line);
}

/** Appends, so that the user's own tools of the same name keep their precedence. */
export async function ensureMacUserToolPath(
  home: string,
  shell: string,
  directory: string,
  marker: string,
): Promise<boolean> {
  requireCleanPath(directory, "DESKTOP_CLI_PATH_INVALID");
  const { file, isFish } = profileOf(home, shell);
  // In fish a backslash escapes even between single quotes, and could end the quotation.
  const literal = isFish ? directory.replaceAll("\\", "\\\\") : directory;
  const quoted = `'${literal.replaceAll("'", "'\\''")}'`;
  const [append, prepend] = isFish
    ? [`fish_add_path --append --path ${quoted}`, `fish_add_path --prepend ${quoted}`]
    : [`export PATH="$PATH":${quoted}`, `export PATH=${quoted}:"$PATH"`];
  return ensureBlock(file, `${marker} ${directory}`, append, prepend);
}
