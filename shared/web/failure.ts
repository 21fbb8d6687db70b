/** Each user turns the code into one of its own. */
export class WebFailure extends Error {
  readonly code: "WEB_ADDRESS_DENIED" | "WEB_UNREACHABLE";

  constructor(code: WebFailure["code"], message: string) {
    super(message);
    this.code = code;
  }
}
