const STRICT_VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*))?$/;

interface Version {
  readonly core: readonly string[];
  readonly prerelease: readonly string[];
}

/** Semantic versions without build metadata. */
export function parseVersion(value: string): Version | undefined {
  const match = STRICT_VERSION.exec(value);
  const prerelease = match?.[4]?.split(".") ?? [];
  if (!match || prerelease.some((identifier) => /^0\d+$/.test(identifier))) return undefined;
  return { core: match.slice(1, 4), prerelease };
}

const order = <Value extends string | number | bigint>(left: Value, right: Value) =>
  left < right ? -1 : left > right ? 1 : 0;

function compareIdentifiers(left: string, right: string): number {
  const [isLeftNumeric, isRightNumeric] = [/^\d+$/.test(left), /^\d+$/.test(right)];
  if (isLeftNumeric !== isRightNumeric) return isLeftNumeric ? -1 : 1;
  return isLeftNumeric ? order(BigInt(left), BigInt(right)) : order(left, right);
}

function compareLists(left: readonly string[], right: readonly string[]): number {
  const differences = left
    .slice(0, right.length)
    .map((each, index) => compareIdentifiers(each, right[index] ?? ""));
  return differences.find(Boolean) ?? order(left.length, right.length);
}

/** -1, 0 or 1, by the precedence rules of Semantic Versioning 2.0.0. */
export function compareVersions(leftText: string, rightText: string): number {
  const [left, right] = [parseVersion(leftText), parseVersion(rightText)];
  if (!left || !right) throw new Error("CLI_VERSION_INVALID");
  const rank = ({ prerelease }: Version) => (prerelease.length === 0 ? 1 : 0);
  return (
    compareLists(left.core, right.core) ||
    order(rank(left), rank(right)) ||
    compareLists(left.prerelease, right.prerelease)
  );
}
