const unavailable = new Set<NodeJS.WriteStream>();
const guarded = new Set<NodeJS.WriteStream>();

/** Shows a page's console in the terminal, which may go away before the application does. */
export function writeDesktopDevelopmentLog(level: number, message: string): void {
  const stream = level >= 2 ? process.stderr : process.stdout;
  if (!guarded.has(stream)) {
    guarded.add(stream);
    stream.on("error", () => unavailable.add(stream));
  }
  if (unavailable.has(stream) || !stream.writable) return;
  try {
    stream.write(`[desktop-renderer:${level}] ${message}\n`, (failure) => {
      if (failure) unavailable.add(stream);
    });
  } catch {
    unavailable.add(stream);
  }
}
