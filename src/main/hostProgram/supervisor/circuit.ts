/** Belongs to one binding: another account or workspace starts with a closed circuit. */
export class Circuit {
  #key: string | undefined;
  /** Epoch milliseconds; 0 while closed. */
  openUntil = 0;

  reset(key: string): void {
    this.#key = key;
    this.openUntil = 0;
  }

  /** Whether a reconcile of this key may run now. Closes a circuit that has run out or is another's. */
  admits(key: string, now: number): boolean {
    if (key === this.#key && this.openUntil > now) return false;
    this.reset(key);
    return true;
  }
}
