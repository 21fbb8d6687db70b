/*
 * Configures a chat provider and a custom connection with several models and a web search entry,
 * then visits the provider settings. Configuration comes first because the stops look up groups by
 * the names given here. The last stop takes both providers away again, so stops that need them
 * have to stand before it.
 */
import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import { tour } from "../tour.ts";

const route = settingsTabRoute("ai-models");
const input = {
  credential: "sk-tour-0123456789ab",
  models: [],
  disabledModels: [],
  isDefault: false,
  enabled: true,
};
const connection = {
  customConnectionOperation: "UPSERT",
  customConnectionEnabled: true,
  customMakeDefault: false,
};

tour("modelProviders", async (app) => {
  // Fields in more override those in input, so a call states just what differs from the shared
  // defaults. The capability is CHAT unless the caller passes another.
  const configure = (provider: string, more: object, capability = "CHAT") =>
    app.invoke("modelProviders.configure", app.workspace.id, provider, { ...input, ...more }, capability);
  // The connection stop waits for the message that the provider could not be reached, so nothing
  // may answer at this address.
  const lab = {
    ...connection,
    baseUrl: "http://127.0.0.1:9/v1",
    customConnectionId: "lab",
    customConnectionName: "研发中心 GPU 集群",
  };
  await configure("QWEN", {
    baseUrl: lab.baseUrl,
    modelId: "qwen3-max",
    workspaceUtilityProvider: "QWEN",
    workspaceUtilityModel: "qwen3-max",
  });
  // The three calls share one connection id and differ in the model, and the models stop expects
  // to find glm-4.6 in that connection's dialog. Awaiting each call keeps the writes in order.
  for (const modelId of ["qwen3-vl-235b-a22b-instruct", "glm-4.6", "qwen3-coder-30b"])
    await configure("CUSTOM", { ...lab, modelId });
  // Spreading lab keeps its id, while the name, the model and the capability are replaced for web
  // search.
  await configure(
    "CUSTOM",
    { ...lab, customConnectionName: "Tavily", webSearchProtocol: "TAVILY", modelId: "" },
    "WEB_SEARCH",
  );
  const custom = { name: lab.customConnectionName };
  return [
    { name: "providers", route },
    {
      name: "connection",
      route,
      // The group is found by the connection's name, so this needs the name from lab and not the
      // later Tavily one.
      async prepare(page) {
        await page.getByRole("group", custom).getByRole("button").first().click();
        await page.getByRole("button", { name: /测试连接|Test connection/ }).click();
        await page.getByText(/无法连接到服务商|provider could not be reached/).waitFor();
      },
    },
    {
      name: "models",
      route,
      async prepare(page) {
        await page.getByRole("group", custom).getByRole("button").first().click();
        await page.getByRole("dialog").getByRole("tab").last().click();
        await page.getByRole("group", { name: "glm-4.6" }).waitFor();
      },
    },
    {
      name: "conflict",
      route,
      // QWEN was configured above as the workspace's utility provider, and this stop uses its
      // switch to bring up the dialog.
      async prepare(page) {
        await page.getByRole("group", { name: "Qwen" }).getByRole("switch").click();
        await page.getByRole("dialog").waitFor();
      },
    },
    {
      name: "speech",
      route,
      async prepare(page) {
        await page.getByRole("tab", { name: /语音|Speech/ }).click();
        await page.getByRole("button", { name: "Tencent Cloud" }).click();
        await page.getByRole("dialog").waitFor();
      },
    },
    {
      name: "visual",
      route,
      async prepare(page) {
        await page.getByRole("tab", { name: /图片与视频|Images and video/ }).click();
        await page.getByRole("button", { name: "OpenAI" }).click();
        await page.getByRole("dialog").waitFor();
      },
    },
    {
      name: "search",
      route: settingsTabRoute("web-search"),
      // Later tours hold conversations, which these providers can't serve.
      async prepare() {
        // The utility provider is set to an empty string before the loop deletes QWEN, so the
        // deletion comes after that role has been given up.
        await configure("QWEN", { baseUrl: lab.baseUrl, modelId: "", workspaceUtilityProvider: "" });
        for (const provider of ["QWEN", "CUSTOM"])
          await app.invoke("modelProviders.deleteProvider", app.workspace.id, provider);
      },
    },
  ];
});
