/** The file beside the pages with the notices of all that a build holds of others. */
export const THIRD_PARTY_NOTICES = "third-party-notices.txt";
