import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { onTestFinished } from "vitest";
import type { SignedInApplication } from "../../support/signedInApplication.ts";
import { notes, picture } from "../seeds/notes.ts";
import { tour } from "../tour.ts";
