/** Says where a request is wrong, without a word of what it holds. */
export const briefRequestFailure = (stage: string, code?: string, invalidField?: string): Error =>
  new Error("TODAY_BRIEF_REQUEST_INVALID", {
    cause: { stage, ...(code !== undefined && { code }), ...(invalidField && { invalidField }) },
  });
