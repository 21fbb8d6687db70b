/** Shorter ones are read fast enough as they are. */
const MIN_LENGTH = 8 * 1024;

const HEX = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, "0"));

function escapeUnits(units: string): string {
  let escaped = "";
  for (let index = 0; index < units.length; index += 1) {
    const unit = units.charCodeAt(index);
    escaped += `\\u${HEX[unit >> 8]}${HEX[unit & 255]}`;
  }
  return escaped;
}

/**
 * Browsers take several times as long to receive a text that isn't all ASCII. In JSON, the other characters can
 * be escaped, which pays where they are few.
 */
export function asciiJson(json: string): string {
  if (json.length < MIN_LENGTH) return json;
  const added = Buffer.byteLength(json) - json.length;
  return added === 0 || added > json.length / 4 ? json : json.replace(/[^\0-\x7f]+/g, escapeUnits);
}
