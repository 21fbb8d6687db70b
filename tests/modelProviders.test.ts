/*
 * Takes model providers from their settings to a finished conversation. Connections are made
 * through the pages, through app.invoke or straight in the control plane, and the results are read
 * from the run history, the folder on disk and the requests that the local servers recorded.
 * startProviderServer plays the provider that is being configured, while startScriptedProvider
 * plays a chat model whose replies come from a callback. Each test connects its chat model before
 * it runs a conversation, and the later steps build on the state that the earlier ones left
 * behind.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import { expect, test } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { connectTestModel } from "../platform/control-plane/models/testing/connectTestModel.ts";
import {
  startProviderServer,
  TEST_IMAGE,
  TEST_PROVIDER_KEY,
  TEST_VIDEO,
} from "../platform/control-plane/models/testing/providerServer.ts";
import { workspaceScopeOf } from "../platform/control-plane/workspaces/membership.ts";
import type { AvailableModelProvider } from "../src/shared/modelProviders/types.ts";
import type { StagedWorkbenchAttachment } from "../src/shared/workbench/files.ts";
import { createAgent } from "./support/agents.ts";
import { journey } from "./support/journey.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, SCRIPTED_MODEL, until } from "./support/workbench.ts";

test("an administrator connects a provider, and the next conversation runs on it", async () => {
  using server = await startProviderServer();
  await using app = await startSignedInApplication({ locale: "en-US" });
  const { page } = app;
  // Several buttons can share a name, and Playwright refuses to click when a locator matches more
  // than one. Taking the last match picks the one furthest down the document.
  const press = (name: string) => page.getByRole("button", { name, exact: true }).last().click();
  const fill = (label: string, value: string) => page.getByLabel(label, { exact: true }).fill(value);
  const available = () => app.invoke<AvailableModelProvider[]>("modelProviders.available", app.workspace.id);

  await app.open("/work");
  const message = page.getByRole("textbox", { name: "Message" });
  await message.fill("Hi");
  await press("Model settings");
  await press("Custom");
  await fill("Name", "Lab");
  // Nothing is expected to answer at this address, so saving has to fail and leave the form open
  // for the corrections that follow.
  await fill("Base URL", "http://127.0.0.1:9/v1");
  await press("Save");
  // One message, at its field, though both the save and the list of models meet the same obstacle.
  await page.getByText("The provider could not be reached.").waitFor();
  await fill("Base URL", server.baseUrl);
  // With the address now right and only the key wrong, the message has to change from unreachable
  // to not accepted.
  await fill("API key", "sk-wrong");
  await press("Test connection");
  await page.getByText("The provider did not accept this key.").waitFor();
  await fill("API key", TEST_PROVIDER_KEY);
  // A choice takes the text's place when the models arrive, and the focus with it.
  await page.getByLabel("Default model").focus();
  // The :focus in the selector checks two facts at once: a combobox that appeared without taking
  // the focus would let this wait time out.
  await page.locator("button[role=combobox]:focus").waitFor();
  await press("Test connection");
  await page.getByRole("dialog").getByText("The connection works").waitFor();
  await press("Save");

  // Back where the model was missing.
  await page.getByRole("button", { name: /swift/ }).waitFor();
  // The draft typed before the settings were opened has to survive the whole detour.
  expect(await message.textContent()).toBe("Hi");

  // The other discovered model waits for a price.
  await app.open(settingsTabRoute("ai-models"));
  await page.getByRole("button", { name: /^Lab / }).click();
  await page.getByRole("tab", { name: /^Models/ }).click();
  // content() serialises the whole document, attributes included, so this covers more than the
  // visible text.
  expect(await page.content()).not.toContain(TEST_PROVIDER_KEY);
  await page.getByRole("switch", { name: "Enable deep" }).click();
  await page.getByRole("radio", { name: "Free" }).click();
  await press("Save");
  // Waiting for the checked state shows that the price was saved and the model is on before its
  // access is changed.
  await page.getByRole("switch", { name: "Enable deep", checked: true }).waitFor();

  await page.getByRole("group", { name: "deep" }).getByRole("button", { name: "Access" }).click();
  await page.getByRole("radio", { name: "Administrators only" }).click();
  await press("Save");
  await page.getByTitle("Administrators only").waitFor();

  // The fallback turns an empty provider list into zero models, so the next line fails on the
  // length and not with a TypeError while destructuring undefined.
  const [{ models, defaultModel } = { models: [], defaultModel: "" }] = await available();
  expect(models).toHaveLength(2);
  const { run, history, untilState } = await openWorkbenchFolder(app);
  const { id } = await run("Hi", { model: { provider: "CUSTOM", model: defaultModel } });
  await untilState(id, "completed");
  expect(JSON.stringify(await history(id))).toContain("Hello from swift.");

  // A model that is in use goes only with a replacement.
  await press("Close");
  // Giving deep a task of its own is what makes switching it off ask for a replacement further
  // down.
  await page.getByLabel("Small tasks").click();
  await page.getByRole("option", { name: "deep" }).click();
  await page.getByLabel("Small tasks").getByText("deep").waitFor();
  await page.getByRole("button", { name: /^Lab / }).click();
  await page.getByRole("tab", { name: /^Models/ }).click();
  await page.getByRole("switch", { name: "Enable deep" }).click();
  await page.getByLabel("Replacement").click();
  await page.getByRole("option", { name: "swift" }).click();
  await press("Replace and continue");
  await page.getByRole("switch", { name: "Enable deep", checked: false }).waitFor();
  // toMatchObject ignores extra properties but compares array lengths, so exactly one provider
  // with exactly one model must be left, and that model is still the default.
  expect(await available()).toMatchObject([{ models: [defaultModel] }]);
});

journey("an agent searches with the saved service and saves a generated image and video", async ({ app }) => {
  using server = await startProviderServer();
  const calls = [
    { tool: "web_search", input: { query: "lighthouses" } },
    { tool: "generate_image", input: { prompt: "A lighthouse", path: "art/cover.jpg" } },
    { tool: "generate_video", input: { prompt: "Waves", path: "intro.mp4", aspectRatio: "9:16" } },
  ];
  // The history decides the reply. A request that offers tools and holds no tool message gets all
  // three calls, and a later one gets "Done.". Without the check for tool messages the model would
  // ask for the same calls on every turn and the run would not end.
  using provider = await startScriptedProvider(({ messages, tools }) =>
    tools && !messages.some(({ role }) => role === "tool") ? calls : "Done.",
  );
  await connectProvider(app, provider);
  const { page } = app;
  await app.open(settingsTabRoute("ai-models"));
  // Labels are matched in Chinese or English, so these steps work in either locale.
  await page.getByRole("tab", { name: /图片与视频|Images and video/ }).click();
  await page.getByRole("button", { name: /自定义连接|Custom/ }).click();
  await page.getByLabel(/接口地址|Base URL/).fill(server.baseUrl);
  await page.getByLabel(/API 密钥|API key/).fill(TEST_PROVIDER_KEY);
  await page.getByLabel(/图片模型|Image model/).fill("swift");
  await page.getByLabel(/视频模型|Video model/).fill("deep");
  // The video field was filled last and still has the focus, so Enter submits the form from there.
  await page.keyboard.press("Enter");
  await page.getByText(/^swift · deep · /).waitFor();
  // The search service is saved through app.invoke and takes server.origin, whereas the form above
  // took server.baseUrl.
  const search = {
    credential: TEST_PROVIDER_KEY,
    baseUrl: server.origin,
    modelId: "",
    models: [],
    disabledModels: [],
    isDefault: true,
    enabled: true,
    webSearchProtocol: "TAVILY",
    customConnectionId: "own",
    customConnectionName: "Own",
    customConnectionOperation: "UPSERT",
    customConnectionEnabled: true,
    customMakeDefault: false,
  };
  await app.invoke("modelProviders.configure", app.workspace.id, "CUSTOM", search, "WEB_SEARCH");

  const { folder, run, untilState } = await openWorkbenchFolder(app);
  const { id } = await run("Make a cover");
  await app.open(`/work/${id}`);
  const card = page.locator("[data-slot=permission-card]");
  await card.getByText("Waves").last().waitFor();
  // This has to be checked while the card is still waiting: once permission is given, the request
  // for the video is expected.
  expect(server.requests.map((request) => request.path)).not.toContain("/v1/videos");
  // The selector needs an ancestor with data-read, so the click waits until that attribute is
  // there.
  await page.locator("[data-read] [data-option=allow_once]").click();
  await untilState(id, "completed");
  // The search result is meant for the model, so it is looked for in what the chat provider
  // received and not on the page.
  expect(JSON.stringify(provider.requests)).toContain("About lighthouses");
  // The call asked for art/cover.jpg, yet the image is read from art/cover.png: the saved file
  // does not keep the requested extension.
  expect(await readFile(path.join(folder.directory, "art", "cover.png"))).toEqual(TEST_IMAGE);
  expect(await readFile(path.join(folder.directory, "intro.mp4"))).toEqual(TEST_VIDEO);
  // The aspect ratio 9:16 of the tool call arrives as 720x1280, which is the same proportion. The
  // whole body is compared, so an additional field would fail the test too.
  expect(server.requests).toContainEqual({
    path: "/v1/videos",
    body: { model: "deep", prompt: "Waves", size: "720x1280" },
  });
});

journey(
  "an agent transcribes an attached recording and has an image and a video analysed",
  async ({ app }) => {
    using server = await startProviderServer();
    // One scripted provider plays two parts. Requests that offer tools come from the conversation,
    // and requests without tools come from analyze_media, which asks the same model about a
    // picture or a film.
    using provider = await startScriptedProvider(({ messages, tools }) => {
      const sent = JSON.stringify(messages);
      if (
        !tools &&
        sent.includes(`"video_url":{"url":"data:video/mp4;base64,${TEST_VIDEO.toString("base64")}`)
      )
        return "Waves.";
      // The answer depends on both the question and the bytes of the image. If either is missing,
      // the empty reply ends up in the results and fails the comparison below.
      if (!tools)
        return sent.includes("Which colour?") && sent.includes(TEST_IMAGE.toString("base64"))
          ? "Clear as glass."
          : "";
      if (messages.some(({ role }) => role === "tool")) return "Done.";
      // Like a real model, it knows only the ids that its messages name.
      const [recording, image, video] = [...sent.matchAll(/attachmentId\W+([\da-f-]{36})/g)].map(
        ([, id]) => id,
      );
      // The ids are taken in the order in which the messages name them, so the files have to be
      // listed as recording, image, video. The \W+ in the pattern also skips the escaped quotes of
      // JSON nested inside JSON.
      return [
        { tool: "transcribe_audio", input: { attachmentId: recording } },
        { tool: "analyze_media", input: { attachmentId: image, question: "Which colour?" } },
        { tool: "analyze_media", input: { attachmentId: video, question: "What moves?" } },
      ];
    });
    const scope = workspaceScopeOf(app.plane, app.workspace.id);
    const models = [SCRIPTED_MODEL.model];
    // The same model is registered for chat and for vision, which is why the callback above
    // receives both kinds of request. Speech goes to the other server.
    connectTestModel(app.plane, scope, { baseUrl: provider.baseUrl, models, visionModels: models });
    connectTestModel(app.plane, scope, {
      capability: "SPEECH",
      baseUrl: server.baseUrl,
      apiKey: TEST_PROVIDER_KEY,
      models: ["swift"],
      settings: { speechMode: "BATCH" },
    });

    const { folder, run, untilState } = await openWorkbenchFolder(app);
    // Plain number arrays survive the JSON.stringify further down, where the page turns them back
    // into a Uint8Array. A Buffer would become an object there.
    const files = [
      { name: "call.mp3", mediaType: "audio/mpeg", bytes: [...Buffer.from("ID3 recording")] },
      { name: "pixel.png", mediaType: "image/png", bytes: [...TEST_IMAGE] },
      { name: "sea.mp4", mediaType: "video/mp4", bytes: [...TEST_VIDEO] },
    ];
    const staged = await app.invoke<StagedWorkbenchAttachment[]>("workbench.stageAttachments", {
      ...folder,
      files,
    });
    const { id } = await run("What are these?", { attachmentIds: staged.map((file) => file.id) });
    await untilState(id, "completed");
    // Keeps the requests whose last message is a tool result and takes their last three messages,
    // one for each call. A finished run adds one entry, so two entries mean that both runs came
    // this far.
    const results = () =>
      provider.requests
        .filter(({ messages }) => messages.at(-1)?.role === "tool")
        .map(({ messages }) => messages.slice(-3).map(({ content }) => content));
    // "ID3 recording" has 3 + 1 + 9 = 13 characters, hence 13 bytes. The recording was attached as
    // call.mp3 but reaches the speech server as audio.mp3.
    const expected = ["audio.mp3\n13 bytes", "Clear as glass.", "Waves."];
    expect(results()).toEqual([expected]);

    // So does one that is mentioned in a room.
    const agentId = await createAgent(app, "Rita", { model: SCRIPTED_MODEL.model });
    const { id: room } = await app.invoke<{ readonly id: string }>(
      "groupChats.createRoom",
      app.workspace.id,
      {
        title: "Media",
        description: "",
        visibility: "PRIVATE",
        participants: [{ id: agentId, type: "AGENT" }],
      },
    );
    const message = [app.workspace.id, room, `[@Rita](mention://agent/${agentId}) What are these?`];
    // The call is evaluated inside the page because the bytes have to be a Uint8Array there. Text
    // and files are written into the expression as JSON, and the spread fills the first three
    // arguments.
    await app.page.evaluate(`corvaneDesktop.groupChats.sendMessage(...${JSON.stringify(message)}, undefined,
      ${JSON.stringify(files)}.map(({ name, mediaType, bytes }) => ({ fileName: name, mediaType, bytes: new Uint8Array(bytes) })))`);
    // There is no run id at hand to wait for, so the test polls the provider's requests until the
    // second set of results arrives.
    await until("Rita has listened and looked", () => results().length === 2);
    expect(results().at(-1)).toEqual(expected);
  },
);
