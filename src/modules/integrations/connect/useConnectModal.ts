/** What the connect modal does with one provider: its accounts, the form of one of them, and signing in at the provider. */
import { computed, getCurrentScope, onScopeDispose, reactive, ref, shallowRef, watch } from "vue";
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { getErrorMessage } from "@/core/services/errors";
import { hasOwnName, profileIdOf, withOwnName } from "../shared/accountNames";
import { serviceKey } from "../shared/catalog";
import { isConnectedStatus } from "../shared/integrationEnums";
import { IntegrationsService } from "../shared/IntegrationsService";
import {
  aplicaResultadoEmbeddedSignup,
  carregaMetaSdk,
  normalizaConfigEmbeddedSignup,
  runEmbeddedSignup,
} from "../shared/metaSignup";
import type { ConnectedEvent, ProviderEntry } from "../shared/providerEntry";
import { accountsOf, type RuntimeState } from "./accounts";
import { type Ask, type Choice, chooseProfile, isOtherPageWanted, isOtherWanted } from "./chooseProfile";
import { failureOf, nameFor } from "./connectForm";
import { ConsentRefused, ConsentWindow } from "./consentWindow";
import { useAccountActions } from "./useAccountActions";
import { useAttempts } from "./useAttempts";
import { useConnectionForm } from "./useConnectionForm";

/** What is said where the server says nothing. */
const usualWords = { refused: "", failed: "Erro ao conectar. Verifique as credenciais e tente novamente." };

export function useConnectModal(
  provider: () => ProviderEntry,
  emit: (event: ConnectedEvent) => void,
  service = new IntegrationsService(),
  words = usualWords,
) {
  const view = ref<"connections" | "form">("connections");
  /** An id, "new", or nothing. */
  const selected = ref("");
  const connections = shallowRef<IntegrationJson[]>([]);
  const runtime = reactive<Record<string, RuntimeState>>({});
  const attempts = useAttempts();
  const { busy, error, fail, attempt } = attempts;
  const consentUrl = ref("");
  const choice = shallowRef<{ title: string; description: string; choices: Choice[]; answer: (key: string) => void }>();

  const current = computed(() => connections.value.find(({ id }) => id === selected.value));
  const accounts = computed(() => accountsOf(connections.value, runtime));
  const form = useConnectionForm(provider, current);
  const { inputs, values, loaded, activation, record } = form;

  let consent: ConsentWindow | undefined;

  /** Cancels a running sign-in when the dialog is closed or another provider is chosen. */
  function giveUp() {
    attempts.drop();
    consent?.cancel();
    choice.value?.answer("");
  }
  if (getCurrentScope()) onScopeDispose(giveUp);

  function fill(connection?: IntegrationJson) {
    form.fill(connection);
    error.value = "";
  }

  function edit(id: string) {
    selected.value = id;
    fill(current.value);
    view.value = "form";
  }

  function startNew() {
    selected.value = "new";
    service.setRecord(service.getModel());
    fill();
    view.value = "form";
  }

  const showList = () => {
    selected.value = "";
    error.value = "";
    view.value = "connections";
  };

  /** Starts the dialog with the list of accounts, or with the form if there is no choice. */
  function begin() {
    const { integration } = provider();
    if (connections.value.length === 0) startNew();
    else if (integration?.id && connections.value.length === 1 && !isConnectedStatus(integration.status))
      edit(integration.id);
    else showList();
  }

  // Another provider begins anew; the same one with news from the server keeps what is being typed.
  watch(
    provider,
    (entry, before) => {
      connections.value = entry.allIntegrations ?? (entry.integration?.id ? [entry.integration] : []);
      if (!before || before.key !== entry.key || serviceKey(before.service) !== serviceKey(entry.service)) {
        if (before) giveUp();
        begin();
      }
    },
    { immediate: true },
  );

  /** After a refused test the connection is stored: the next try goes on with it, and makes no second one. */
  function keep(stored: IntegrationJson) {
    // The answer came after the user had gone on to another provider.
    if (serviceKey(stored.service) !== serviceKey(provider().service)) return;
    const others = connections.value.filter(({ id }) => id !== stored.id);
    connections.value = [...others, stored];
    selected.value = stored.id!;
  }

  async function catchUp(): Promise<void> {
    if (!current.value?.id) return;
    const stored = await service.stored(current.value.id);
    form.takeNewer(stored);
    keep(stored);
  }

  async function store(integration: IntegrationJson, updateMaskPaths?: string[]): Promise<IntegrationJson> {
    // Keep the same record, so that a retry after a lost answer makes no second connection.
    service.record = integration;
    const { record: stored } = integration.id
      ? await service.crudUpdate({ updateMaskPaths })
      : await service.crudCreate();
    return stored;
  }

  /** Takes what was stored, and tells the opener once it works. */
  function settle(stored: IntegrationJson, isNew: boolean) {
    form.markSaved();
    keep(stored);
    if (!isConnectedStatus(stored.status)) {
      error.value = stored.history?.at(-1)?.description || words.refused || failureOf(stored);
      return;
    }
    emit({ action: isNew ? "created" : "updated", integration: stored, integrationId: stored.id });
  }

  const save = () =>
    attempt("save", words.failed, async () => {
      const isNew = selected.value === "new";
      await catchUp();
      const built = await form.withFiles();
      let stored = await store(built.integration, isNew ? undefined : built.paths);
      // The upload goes by itself; whatever else was changed follows, and its answer counts.
      if (!isNew && built.paths.length && form.isChangedBeyondFiles())
        stored = await store({ ...record(), id: stored.id, certificateConfig: stored.certificateConfig });
      settle(stored, isNew);
    });

  const ask: Ask = (title, description, choices) =>
    new Promise((resolve) => {
      choice.value = { title, description, choices, answer: (key) => ((choice.value = undefined), resolve(key)) };
    });

  // --- Signing in at the provider

  function connect(): Promise<void> {
    if (busy.value) return Promise.resolve();
    // Browsers open a window on the click only.
    const page = (consent = new ConsentWindow());
    const close = () => {
      page.cancel();
      if (consent !== page) return;
      consentUrl.value = "";
      consent = undefined;
    };
    return attempt("consent", usualWords.failed, (goesOn) => signIn(page, goesOn).finally(close));
  }

  async function signIn(page: ConsentWindow, goesOn: () => void): Promise<void> {
    const isNew = selected.value === "new";
    if (inputs.value.ownApp && !(await saveApp())) return;
    const { authUrl = "", state = "" } = await service.startOAuth(
      serviceKey(provider().service),
      isNew ? "" : selected.value,
    );
    goesOn();
    if (!page.isOpen) consentUrl.value = authUrl;
    const { code } = await page.ask(authUrl, state);
    const { receipt = "", profile = {}, accounts = [] } = await service.finishOAuth(state, code);
    goesOn();
    await catchUp();
    goesOn();
    const before = current.value;
    const known = before ? profileIdOf(before) : "";
    if (known && profile.id && known !== profile.id && !(await isOtherWanted(before!, profile)))
      throw new ConsentRefused("A conexão ficou como estava: a conta autorizada era outra.");
    const integration = record();
    // A name that somebody gave to the connection stays, or typed before he signed in; that of a page goes with it.
    const isTyped = values.value.connectionName !== loaded.value.connectionName || (before && hasOwnName(before));
    const ownName = isTyped && integration.name !== nameFor(provider()) ? integration.name : "";
    await chooseProfile(provider().service, integration, { receipt, profile, accounts }, ask);
    if (before && known && !(await isOtherPageWanted(before, integration)))
      throw new ConsentRefused("A conexão ficou como estava.");
    goesOn();
    const isSame = !known || known === profile.id;
    settle(await store(ownName && isSame ? withOwnName({ ...integration, name: ownName }) : integration), isNew);
  }

  /** The user's own application has to be known before anybody can sign in through it. */
  async function saveApp(): Promise<boolean> {
    try {
      const stored = await store(record());
      if (stored.id) {
        keep(stored);
        return true;
      }
      error.value = "Não foi possível salvar as credenciais do aplicativo.";
    } catch (failure) {
      fail(failure, "Erro ao salvar as credenciais do aplicativo.");
    }
    return false;
  }

  const cancelConsent = () => consent?.cancel();

  /** Meta's guided connection of an official WhatsApp number. */
  const notFinished = "Erro ao concluir onboarding do WhatsApp Business.";
  const signUp = () =>
    attempt("consent", notFinished, async () => {
      const { appId, configId, apiVersion, configured, message } = normalizaConfigEmbeddedSignup(
        await service.getWhatsAppEmbeddedSignupConfig(),
      );
      if (!configured || !appId || !configId) {
        error.value = message || "O onboarding guiado do WhatsApp Business não está configurado neste ambiente.";
        return;
      }
      const sdk = await carregaMetaSdk(appId, apiVersion);
      const signup = await runEmbeddedSignup(sdk, configId);
      if (!signup.code) throw new ConsentRefused("A autorização foi recusada na página do provedor.");
      await takeNumber(signup);
    });

  async function takeNumber(signup: Awaited<ReturnType<typeof runEmbeddedSignup>>): Promise<void> {
    const action = selected.value === "new" ? "created" : "updated";
    let stored: IntegrationJson | undefined;
    try {
      const exchanged = await service.exchangeWhatsAppEmbeddedSignupCode(signup);
      const integration = record();
      aplicaResultadoEmbeddedSignup(integration, { ...signup, ...exchanged });
      stored = await store(integration);
      if (!stored.id)
        throw new Error("A integração foi salva sem retornar o ID necessário para finalizar o onboarding.");
      keep(stored);
      const finished = await service.finalizeWhatsAppOnboarding(stored.id);
      emit({ action, integration: finished.integration ?? stored, integrationId: stored.id });
    } catch (failure) {
      // Stored, and yet not ready: the opener shows it, with the reason.
      const named = (failure as { body?: { integration?: IntegrationJson } }).body?.integration;
      const left = named?.id ? named : stored;
      const message = getErrorMessage(failure, notFinished);
      if (left?.id) emit({ action: "failed", integration: left, integrationId: left.id, message });
      throw failure;
    }
  }

  const actions = useAccountActions({
    service,
    emit,
    attempts,
    connections,
    current,
    runtime,
    activation,
    keep,
    showList,
  });

  return {
    view,
    selected,
    accounts,
    connections,
    current,
    options: form.options,
    option: form.option,
    optionKey: form.optionKey,
    fields: form.fields,
    inputs,
    values,
    isChanged: form.isChanged,
    savedSecrets: form.savedSecrets,
    certificate: form.certificate,
    activation,
    error,
    busy,
    choice,
    consentUrl,
    begin,
    giveUp,
    edit,
    startNew,
    showList,
    save,
    connect,
    cancelConsent,
    signUp,
    ...actions,
  };
}
