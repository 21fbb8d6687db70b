/** What an agent's tool tells or changes of what belongs to its user alone. */
export interface UsersOwn {
  /** The user hears what is "personal" on their phone too, what is "private" only in the application. */
  readonly tells: "nothing" | "personal" | "private";
  readonly changes: boolean;
}
