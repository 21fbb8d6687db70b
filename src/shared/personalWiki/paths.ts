export * from "@corvane/client-sdk/personalWiki/paths.ts";
