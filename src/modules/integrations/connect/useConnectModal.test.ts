// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import { ref } from "vue";
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { cloneDeep } from "@/core/services/records";
import { OAUTH_CHANNEL } from "@/core/session/oauthChannel";
import { useConfirmStore } from "@/core/stores/confirm";
import { catalogEntry } from "../shared/catalog";
import { IntegrationsService } from "../shared/IntegrationsService";
import type { ConnectedEvent, ProviderEntry } from "../shared/providerEntry";
import { useConnectModal } from "./useConnectModal";

// A fresh store for each test keeps a dialog left over from one out of the next. Expected failures
// are logged, so the console is muted.
beforeEach(() => {
  setActivePinia(createPinia());
  vi.spyOn(console, "error").mockImplementation(() => undefined);
});

/**
 * One write as the server received it; reads are not recorded.
 */
interface Request {
  path: string;
  integration: IntegrationJson;
  paths?: string[];
  once?: string;
}

/** A server that answers with each of these in turn. */
function open(provider: ProviderEntry, ...answers: ((integration: IntegrationJson) => IntegrationJson | Error)[]) {
  const service = new IntegrationsService();
  const requests: Request[] = [];
  /** As the server has it; a colleague may write here too. */
  const kept: IntegrationJson[] = [];
  // Only `call` is replaced, so the service's own building of paths, masks and bodies stays under
  // test.
  vi.spyOn(service, "call").mockImplementation(async (method, request, options) => {
    // A read uses up none of the prepared answers. It returns the latest stored state, or the
    // provider's own integration as long as nothing was written.
    if (method.verb === "GET") return { integration: kept.at(-1) ?? provider.integration };
    const { integration, updateMask } = request as { integration: IntegrationJson; updateMask?: { paths: string[] } };
    // Copied, because the form may go on changing the same object after the request, and the
    // checks look at it later.
    requests.push({
      path: method.path,
      integration: cloneDeep(integration),
      paths: updateMask?.paths,
      once: (options?.once as { id: string } | undefined)?.id,
    });
    // One write more than there are prepared answers fails here, since there is no function left
    // to call.
    const answer = answers.shift()!(integration);
    // Thrown before anything is kept, so after an error the server's state is as it was.
    if (answer instanceof Error) throw answer;
    kept.push(answer);
    return { integration: answer };
  });
  const events: ConnectedEvent[] = [];
  return {
    modal: useConnectModal(
      () => provider,
      (event) => events.push(event),
      service,
    ),
    requests,
    events,
    kept,
  };
}
/**
 * Plays the server's acceptance: a new connection gets the id "1", a known one keeps its own.
 */
const connected = (one: IntegrationJson): IntegrationJson => ({
  ...one,
  id: one.id || "1",
  status: "INTEGRATION_STATUS_CONNECTED",
});
/**
 * A refused key is still stored and gets an id, so the next try can update that connection. The
 * description in its history is the text the form shows.
 */
const refused = (one: IntegrationJson): IntegrationJson => ({
  ...one,
  id: one.id || "1",
  status: "INTEGRATION_STATUS_ERROR",
  history: [{ action: 6, description: "A chave não foi aceita." }],
});

// Three tries: the first answer is lost, the second comes back with id "1" but refused, the third
// succeeds with the corrected key.
it("makes one connection of all tries, after a lost answer and after a refused key", async () => {
  const { modal, requests, events } = open(
    catalogEntry("openai")!,
    () => new Error("A conexão caiu."),
    refused,
    connected,
  );
  modal.values.value.clientId = "errada";
  await modal.save();
  expect(modal.error.value).toBe("A conexão caiu.");
  await modal.save();
  expect(modal.error.value).toBe("A chave não foi aceita.");
  modal.values.value.clientId = "certa";
  await modal.save();
  expect(requests[0].once).toBeTruthy();
  // After a lost answer nobody knows whether the connection was created. The repeat carries the
  // same `once` id, which marks both requests as one creation.
  expect(requests[1].once).toBe(requests[0].once);
  // By now the id is known, so the third try goes to the path of the existing connection instead
  // of creating another.
  expect(requests[2]).toMatchObject({
    path: "/integrations/{id}",
    integration: { id: "1", tokenInfo: { accessToken: "certa" } },
  });
  // One event for three tries: the failed ones are not announced.
  expect(events).toMatchObject([{ action: "updated", integrationId: "1" }]);
});

it("starts a further account without anything of the first one", async () => {
  const first: IntegrationJson = {
    id: "a",
    service: "mercadopago",
    name: "Loja 1",
    status: "INTEGRATION_STATUS_CONNECTED",
    environment: "ENVIRONMENT_TEST",
    providerInfo: { configPayment: { publicKey: "pk-1" } },
    connectionFieldValues: { user_id: "7" },
  };
  const { modal, requests } = open(
    { ...catalogEntry("mercadopago")!, integration: first, allIntegrations: [first] },
    connected,
  );
  modal.startNew();
  modal.values.value.clientId = "chave";
  await modal.save();
  // Searches the whole request as text, so a leftover of the first account is found in whatever
  // field it hides.
  expect(JSON.stringify(requests[0])).not.toMatch(/pk-1|user_id|Loja 1/);
  expect(requests[0].path).toBe("/integrations");
});

// One save makes two requests here, hence the two prepared answers.
it("sends a certificate by itself, and what else was typed after it", async () => {
  const bank: IntegrationJson = {
    id: "b",
    service: "inter",
    name: "Inter",
    status: "INTEGRATION_STATUS_CONNECTED",
    connectionFieldValues: { conta: "1" },
  };
  const { modal, requests } = open(
    { ...catalogEntry("inter")!, integration: bank, allIntegrations: [bank] },
    connected,
    connected,
  );
  modal.edit("b");
  Object.assign(modal.values.value, {
    certificate: [new File(["x"], "banco.pfx")],
    certificatePassword: "senha",
    connectionName: "Inter matriz",
  });
  await modal.save();
  // The first request is limited by its mask to the certificate; the second has no mask and
  // carries the remaining input, such as the new name.
  expect(requests.map(({ paths }) => paths)).toEqual([["certificate_config.certificate"], undefined]);
  expect(requests[0].integration.certificateConfig).toMatchObject({
    certificatePassword: "senha",
    certificateType: "pfx",
  });
  expect(requests[1].integration.name).toBe("Inter matriz");
});

it("asks before renewed access turns a connection into somebody else's account", async () => {
  const mine: IntegrationJson = {
    id: "x",
    service: "x",
    name: "Loja",
    status: "INTEGRATION_STATUS_ERROR",
    connectionFieldValues: { x_profile_id: "1001" },
  };
  const { modal, requests } = open(
    { ...catalogEntry("x")!, integration: mine, allIntegrations: [mine] },
    connected,
    connected,
  );
  // Set on the prototype, so these replacements hold for whichever instance of the service starts
  // the sign-in.
  vi.spyOn(IntegrationsService.prototype, "startOAuth").mockResolvedValue({ authUrl: "/entrar", state: "s" });
  const finish = vi.spyOn(IntegrationsService.prototype, "finishOAuth");
  // Stands for a browser that refuses the window. The address then stays in `consentUrl`, and the
  // answer still arrives over the channel.
  vi.spyOn(window, "open").mockReturnValue(null);
  // A second channel object plays the provider's page, because a channel does not receive its own
  // messages.
  const provider = new BroadcastChannel(OAUTH_CHANNEL);
  // Signs in once under the given profile id. With `answer` it expects a question and settles it;
  // without, an unexpected question would leave `done` pending and the test would time out.
  const signInAs = async (id: string, answer?: "confirm" | "cancel") => {
    finish.mockResolvedValue({
      receipt: "recibo",
      profile: { id, name: "Caio", values: { profileId: id, username: "caio" } },
      accounts: [],
    });
    modal.edit("x");
    const done = modal.connect();
    // A message posted before the modal listens would be lost, so the address has to be there
    // first.
    await vi.waitFor(() => expect(modal.consentUrl.value).toBe("/entrar"));
    // The state must equal the "s" from `startOAuth`, since messages with another state are
    // ignored.
    provider.postMessage({ state: "s", code: "c" });
    if (answer) {
      await vi.waitFor(() => expect(useConfirmStore().visible).toBe(true));
      useConfirmStore().settle(answer);
    }
    await done;
  };
  // The connection belongs to 1001. Signing in as 1002 raises the question, and cancelling sends
  // nothing; 1001 passes without one; 1002 with consent replaces the stored id.
  await signInAs("1002", "cancel");
  expect([requests.length, modal.error.value]).toEqual([0, expect.stringContaining("era outra")]);
  await signInAs("1001");
  expect(requests[0].integration.connectionFieldValues).toMatchObject({ x_profile_id: "1001" });
  await signInAs("1002", "confirm");
  expect(requests[1].integration.connectionFieldValues).toMatchObject({ x_profile_id: "1002" });
  provider.close();
});

it("ends a sign-in with the dialog: the next provider begins anew, and nothing is stored", async () => {
  const service = new IntegrationsService();
  const saved = vi.spyOn(service, "call").mockImplementation(async (_method, request) => ({
    integration: connected((request as { integration: IntegrationJson }).integration),
  }));
  // A ref, so the provider can change under the same modal, as when the dialog is opened again for
  // another one.
  const provider = ref<ProviderEntry>(catalogEntry("linkedin")!);
  const own = useConnectModal(
    () => provider.value,
    () => undefined,
    service,
  );
  vi.spyOn(IntegrationsService.prototype, "startOAuth").mockResolvedValue({ authUrl: "/entrar", state: "s" });
  vi.spyOn(IntegrationsService.prototype, "finishOAuth").mockResolvedValue({
    receipt: "recibo",
    profile: { id: "1", name: "Helena", values: {} },
    accounts: [{ id: "9", name: "Empório" }],
  });
  vi.spyOn(window, "open").mockReturnValue(null);
  const page = new BroadcastChannel(OAUTH_CHANNEL);
  const done = own.connect();
  await vi.waitFor(() => expect(own.consentUrl.value).toBe("/entrar"));
  page.postMessage({ state: "s", code: "c" });
  // The sign-in has succeeded and now waits for an account to be picked, which is the moment the
  // dialog is closed.
  await vi.waitFor(() => expect(own.choice.value).toBeDefined());
  own.giveUp();
  provider.value = catalogEntry("openai")!;
  // The abandoned sign-in must still come to an end, and without throwing.
  await done;
  // Neither the choice, an error nor the busy mark may remain, and no request may have gone out.
  expect([own.choice.value, own.error.value, own.busy.value, saved.mock.calls.length]).toEqual([undefined, "", "", 0]);
  own.values.value.clientId = "chave";
  await own.save();
  // Exactly one call shows that the new provider can be saved and that the old sign-in stored
  // nothing afterwards.
  expect(saved).toHaveBeenCalledTimes(1);
  page.close();
});

it("keeps what a colleague has changed since the form was opened", async () => {
  const mine: IntegrationJson = {
    id: "m",
    service: "mailgun",
    name: "Envio",
    status: "INTEGRATION_STATUS_CONNECTED",
    connectionFieldValues: { domain: "a.example" },
  };
  const { modal, requests, kept } = open(
    { ...catalogEntry("mailgun")!, integration: mine, allIntegrations: [mine] },
    connected,
  );
  modal.edit("m");
  // The colleague's write comes after `edit`, so the form still holds the old name, and only a
  // fresh read before saving can bring in the new values.
  kept.push({ ...mine, isDefault: true, name: "Outro", activationStatus: "INTEGRATION_ACTIVATION_STATUS_INACTIVE" });
  modal.values.value.connectionFields.domain = "b.example";
  await modal.save();
  // Only the domain was typed here, so it alone comes from the form; name, default mark and
  // activation are the colleague's.
  expect(requests[0].integration).toMatchObject({
    isDefault: true,
    name: "Outro",
    activationStatus: "INTEGRATION_ACTIVATION_STATUS_INACTIVE",
    connectionFieldValues: { domain: "b.example" },
  });
});

it("asks for the keys of the other environment, which counts as a change", async () => {
  const stored: IntegrationJson = {
    id: "p",
    service: "mercadopago",
    name: "Cartões",
    status: "INTEGRATION_STATUS_CONNECTED",
    environment: "ENVIRONMENT_TEST",
    authenticationType: "AUTHENTICATION_TYPE_BEARER",
    savedSecrets: ["accessToken"],
    providerInfo: { configPayment: { publicKey: "TEST-1" } },
  };
  const { modal, requests } = open(
    { ...catalogEntry("mercadopago")!, integration: stored, allIntegrations: [stored] },
    connected,
  );
  modal.edit("p");
  // A function, because the values have to be read anew after each switch of the option.
  const seen = () => [modal.isChanged.value, modal.savedSecrets.value.has("accessToken"), modal.values.value.publicKey];
  expect([modal.optionKey.value, ...seen()]).toEqual(["token-sandbox", false, true, "TEST-1"]);
  modal.optionKey.value = "token";
  // The saved token and public key belong to the test environment, so neither counts for the other
  // one. Switching back brings both in again and leaves no change.
  expect(seen()).toEqual([true, false, ""]);
  modal.optionKey.value = "token-sandbox";
  expect(seen()).toEqual([false, true, "TEST-1"]);
  modal.optionKey.value = "token";
  modal.values.value.clientId = "APP-chave";
  await modal.save();
  // The public key goes out as an empty text, so "TEST-1" does not stay behind in a production
  // connection.
  expect(requests[0].integration).toMatchObject({
    environment: "ENVIRONMENT_PRODUCTION",
    tokenInfo: { accessToken: "APP-chave" },
    providerInfo: { configPayment: { publicKey: "" } },
  });
  // What was just saved becomes the new basis for comparison.
  expect(modal.isChanged.value).toBe(false);
});
