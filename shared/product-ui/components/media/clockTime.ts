/** A position in a recording: "18:42", "1:02:07". */
export function clockTime(milliseconds: number): string {
  // Part seconds are dropped, and a negative position counts as 0.
  const seconds = Math.max(0, Math.floor(milliseconds / 1000));
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  const [hours, ...rest] = parts.map((part) => String(part).padStart(2, "0"));
  // 65000 gives "01:05" and then "1:05"; 5000 keeps one zero, "0:05".
  return parts[0] === 0 ? rest.join(":").replace(/^0(?=\d:)/, "") : `${Number(hours)}:${rest.join(":")}`;
}
