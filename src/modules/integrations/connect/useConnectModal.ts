/** What the connect modal does with one provider: its accounts, the form of one of them, and signing in at the provider. */
import { computed, getCurrentScope, onScopeDispose, reactive, ref, shallowRef, watch } from "vue";
import type { IntegrationJson, OAuthAccountJson } from "#schema/integrations/integrations_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { getBase64 } from "@/core/format/files";
import { getErrorMessage } from "@/core/services/errors";
import { cloneDeep, isSameData } from "@/core/services/records";
import { serviceKey } from "../shared/catalog";
import { isActiveStatus, isConnectedStatus } from "../shared/integrationEnums";
import { IntegrationsService } from "../shared/IntegrationsService";
import {
  aplicaResultadoEmbeddedSignup,
  carregaMetaSdk,
  normalizaConfigEmbeddedSignup,
  runEmbeddedSignup,
} from "../shared/metaSignup";
import type { ConnectedEvent, ProviderEntry } from "../shared/providerEntry";
import { type Account, accountsOf, type RuntimeState } from "./accounts";
import { appliers, applyLinkedInPage, applyProfile, type ProviderProfile } from "./appliers";
import {
  authOptionsOf,
  buildRecord,
  certificateState,
  connectionFieldsOf,
  failureOf,
  inputsOf,
  isOtherEnvironment,
  loadValues,
  nameFor,
  startingOption,
} from "./connectForm";
import { hasOwnName, withOwnName } from "../shared/accountNames";
import { ConsentRefused, ConsentWindow } from "./consentWindow";
import { listFacebookPages, listMetaPixels } from "./metaLists";

export interface Choice {
  key: string;
  title: string;
  subtitle?: string;
}

/** The id of the profile behind an account, whatever its provider calls it. */
const profileIdOf = ({ connectionFieldValues: values = {} }: IntegrationJson) =>
  values.profile_id ||
  values.x_profile_id ||
  values.linkedin_profile_id ||
  values.threads_user_id ||
  values.tiktok_open_id ||
  "";

const activationOf = (connection?: IntegrationJson) =>
  isActiveStatus(connection?.activationStatus)
    ? "INTEGRATION_ACTIVATION_STATUS_ACTIVE"
    : "INTEGRATION_ACTIVATION_STATUS_INACTIVE";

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
  const verifying = reactive(new Set<string>());
  const error = ref("");
  const busy = ref<"" | "save" | "consent" | "retest" | "activation" | "delete" | "rename" | "default">("");
  const optionKey = ref("");
  /** As the form was opened, or last saved. */
  const openedOption = ref("");
  const isOtherOption = () => optionKey.value !== openedOption.value;
  const consentUrl = ref("");
  const choice = shallowRef<{ title: string; description: string; choices: Choice[]; answer: (key: string) => void }>();

  const options = computed(() => authOptionsOf(provider()));
  const option = computed(() => options.value.find(({ key }) => key === optionKey.value));
  const fields = computed(() => connectionFieldsOf(provider()));
  const inputs = computed(() => inputsOf(provider(), option.value, options.value));
  const current = computed(() => connections.value.find(({ id }) => id === selected.value));
  const accounts = computed(() => accountsOf(connections.value, runtime));
  const values = ref(loadValues(provider(), fields.value));
  const loaded = shallowRef(cloneDeep(values.value));
  const certificate = computed(() => certificateState(current.value?.certificateConfig ?? {}));
  const activation = ref<IntegrationJson["activationStatus"]>();
  const isChanged = computed(() => {
    const { certificate: files, privateKey, ...typed } = values.value;
    const { certificate: _files, privateKey: _key, ...before } = loaded.value;
    return isOtherOption() || files.length > 0 || privateKey.length > 0 || !isSameData(typed, before);
  });
  const isOther = computed(() =>
    isOtherEnvironment({ provider: provider(), option: option.value, values: values.value, base: current.value }),
  );
  /** The keys of one environment are none in the other. */
  const savedSecrets = computed(() => new Set(isOther.value ? [] : current.value?.savedSecrets));
  watch(
    isOther,
    (isIt) => {
      const { publicKey } = loaded.value;
      if (isIt && values.value.publicKey === publicKey) values.value.publicKey = "";
      else if (!isIt && !values.value.publicKey) values.value.publicKey = publicKey;
    },
    { flush: "sync" },
  );

  const fail = (failure: unknown, fallback: string, label: string) => {
    console.error(label, failure);
    error.value = getErrorMessage(failure, fallback) || fallback;
  };

  /** Counts what was given up: work of an earlier round shows and stores nothing more. */
  let round = 0;
  let consent: ConsentWindow | undefined;

  /** One piece of work at a time; a second click meanwhile does nothing. */
  async function attempt(
    kind: typeof busy.value,
    fallback: string,
    label: string,
    work: () => Promise<void>,
  ): Promise<void> {
    if (busy.value) return;
    busy.value = kind;
    error.value = "";
    const own = round;
    try {
      await work();
    } catch (failure) {
      if (own !== round) return;
      if (failure instanceof ConsentRefused) error.value = failure.message;
      else fail(failure, fallback, label);
    } finally {
      if (own === round) busy.value = "";
    }
  }

  /** Whoever closes the dialog, or goes to another provider, signs in nowhere any more. */
  function giveUp() {
    round++;
    busy.value = "";
    consent?.cancel();
    choice.value?.answer("");
  }
  if (getCurrentScope()) onScopeDispose(giveUp);

  function fill(connection?: IntegrationJson) {
    values.value = loadValues(provider(), fields.value, connection);
    loaded.value = cloneDeep(values.value);
    optionKey.value = openedOption.value = startingOption(options.value, connection);
    activation.value = activationOf(connection);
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

  /** As the modal opens: the accounts, or the form where there is but one thing to do. */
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
    // Its answer came after somebody had gone on to another provider.
    if (serviceKey(stored.service) !== serviceKey(provider().service)) return;
    const others = connections.value.filter(({ id }) => id !== stored.id);
    connections.value = [...others, stored];
    selected.value = stored.id!;
  }

  const base = () => current.value;

  /** What a colleague has changed since the form was opened stays, except where somebody has typed here. */
  async function catchUp(): Promise<void> {
    const { id } = base() ?? {};
    if (!id) return;
    const stored = await service.stored(id);
    const [typed, before, now] = [values.value, loaded.value, loadValues(provider(), fields.value, stored)];
    const newer = <Value>(mine: Value, opened: Value, theirs: Value) => (mine === opened ? theirs : mine);
    values.value = {
      ...typed,
      connectionName: newer(typed.connectionName, before.connectionName, now.connectionName),
      clientId: inputs.value.isToken ? typed.clientId : newer(typed.clientId, before.clientId, now.clientId),
      publicKey: newer(typed.publicKey, before.publicKey, now.publicKey),
      environment: newer(typed.environment, before.environment, now.environment),
      connectionFields: Object.fromEntries(
        Object.entries(typed.connectionFields).map(([key, value]) => [
          key,
          newer(value, before.connectionFields[key], now.connectionFields[key]),
        ]),
      ),
    };
    loaded.value = now;
    activation.value = activationOf(stored);
    keep(stored);
  }

  const record = () =>
    buildRecord({
      provider: provider(),
      option: option.value,
      fields: fields.value,
      values: values.value,
      base: base(),
      activationStatus: activation.value,
    });

  async function store(integration: IntegrationJson, updateMaskPaths?: string[]): Promise<IntegrationJson> {
    // Not as another record: a second try after a lost answer is still the same connection.
    service.record = integration;
    const { record: stored } = integration.id
      ? await service.crudUpdate({ updateMaskPaths })
      : await service.crudCreate();
    return stored;
  }

  const kindOf = ({ name }: File) => (/\.(pfx|p12)$/i.test(name) ? "pfx" : "pem");

  async function withFiles(integration: IntegrationJson): Promise<{ integration: IntegrationJson; paths: string[] }> {
    const {
      certificate: [file],
      privateKey: [keyFile],
      certificatePassword,
    } = values.value;
    if (!inputs.value.certificate || (!file && !keyFile)) return { integration, paths: [] };
    const certificateConfig = {
      ...integration.certificateConfig,
      ...(file && { certificate: await getBase64(file), certificatePassword, certificateType: kindOf(file) }),
      ...(keyFile && inputs.value.keyFile && { privateKey: await getBase64(keyFile) }),
    };
    const paths = [
      file && "certificate_config.certificate",
      keyFile && inputs.value.keyFile && "certificate_config.private_key",
    ].filter((path): path is string => Boolean(path));
    return { integration: { ...integration, certificateConfig }, paths };
  }

  /** Takes what was stored, and tells the opener once it works. */
  function settle(stored: IntegrationJson, isNew: boolean) {
    loaded.value = cloneDeep(values.value);
    openedOption.value = optionKey.value;
    keep(stored);
    if (!isConnectedStatus(stored.status)) {
      error.value = stored.history?.at(-1)?.description || words.refused || failureOf(stored);
      return;
    }
    emit({ action: isNew ? "created" : "updated", integration: stored, integrationId: stored.id });
  }

  const save = () =>
    attempt("save", words.failed, "Erro ao salvar credenciais:", async () => {
      const isNew = selected.value === "new";
      await catchUp();
      const built = await withFiles(record());
      let stored = await store(built.integration, isNew ? undefined : built.paths);
      // The upload goes by itself; whatever else was changed follows, and its answer counts.
      if (!isNew && built.paths.length && isChangedBeyondFiles())
        stored = await store({ ...record(), id: stored.id, certificateConfig: stored.certificateConfig });
      settle(stored, isNew);
    });

  function isChangedBeyondFiles() {
    const [now, before] = [values.value, loaded.value].map(
      ({ certificate: _file, privateKey: _key, certificatePassword: _password, ...rest }) => rest,
    );
    return isOtherOption() || !isSameData(now, before);
  }

  const ask = (title: string, description: string, choices: Choice[]) =>
    new Promise<string>((resolve) => {
      choice.value = { title, description, choices, answer: (key) => ((choice.value = undefined), resolve(key)) };
    });

  // --- Signing in at the provider

  async function chosenProfile(
    integration: IntegrationJson,
    receipt: string,
    profile: OAuthAccountJson,
    accounts: OAuthAccountJson[],
  ): Promise<void> {
    const name = serviceKey(provider().service);
    const pick = async (
      title: string,
      description: string,
      found: ProviderProfile[],
      idName: string,
      nameName: string,
    ): Promise<ProviderProfile> => {
      if (found.length < 2) return found[0];
      const key = await ask(
        title,
        description,
        found.map((one) => ({
          key: String(one[idName]),
          title: String(one[nameName] ?? one[idName]),
          subtitle: one.businessName as string,
        })),
      );
      if (!key) throw new ConsentRefused("A escolha foi cancelada.");
      return found.find((one) => String(one[idName]) === key)!;
    };
    if (name === "facebook") {
      let pages = await listFacebookPages(receipt);
      while (!pages.length) {
        const none = "Nenhuma página do Facebook foi recebida para esta conta.";
        if (!(await ask("Páginas do Facebook", none, [{ key: "again", title: "Tentar de novo" }])))
          throw new ConsentRefused(none);
        pages = await listFacebookPages(receipt);
      }
      appliers.facebook(
        integration,
        await pick("Qual página?", "Os posts sairão pela página escolhida.", pages, "id", "name"),
        receipt,
      );
    } else if (name === "metapixel") {
      const { pixels, error: reason } = await listMetaPixels(receipt);
      if (!pixels.length) throw new Error(reason || "Esta conta não tem nenhum pixel.");
      appliers.metapixel(
        integration,
        await pick(
          "Qual pixel?",
          "A loja avisará este pixel das visitas e das vendas.",
          pixels,
          "pixelId",
          "pixelName",
        ),
        receipt,
      );
    } else if (name === "googleanalytics") {
      const properties = accounts.map(({ values = {} }) => values);
      if (!properties.length) throw new Error("Esta conta não tem nenhuma propriedade do Google Analytics.");
      appliers.googleanalytics(
        integration,
        await pick(
          "Qual propriedade?",
          "As visitas da loja serão medidas nela.",
          properties,
          "measurementId",
          "streamDisplayName",
        ),
        receipt,
      );
    } else {
      (appliers[name] ?? applyProfile)(integration, profile.values ?? {}, receipt);
      if (name === "linkedin") await chooseLinkedInPage(integration, accounts);
    }
    integration.connectionFieldValues = { ...integration.connectionFieldValues, profile_id: profile.id ?? "" };
    integration.tokenInfo = { ...integration.tokenInfo, accessToken: receipt, tokenType: "Bearer" };
  }

  async function chooseLinkedInPage(integration: IntegrationJson, organizations: OAuthAccountJson[]) {
    if (!organizations.length) return;
    const choices = [
      { key: "member", title: integration.name || "Meu perfil", subtitle: "Perfil pessoal" },
      ...organizations.map(({ id, name }) => ({ key: `org-${id}`, title: name || id!, subtitle: "Página da empresa" })),
    ];
    const key = await ask(
      "Onde publicar no LinkedIn",
      "Escolha se os posts sairão no seu perfil ou em uma das páginas que você administra.",
      choices,
    );
    if (!key) throw new ConsentRefused("Seleção da conta do LinkedIn cancelada.");
    applyLinkedInPage(integration, organizations.find(({ id }) => key === `org-${id}`) ?? {});
  }

  function connect(): Promise<void> {
    if (busy.value) return Promise.resolve();
    // Browsers open a window on the click only.
    const page = (consent = new ConsentWindow());
    return attempt(
      "consent",
      "Erro ao conectar. Verifique as credenciais e tente novamente.",
      "Erro ao autorizar no provedor:",
      async () => {
        try {
          const own = round;
          const goesOn = () => {
            if (own !== round) throw new ConsentRefused("");
          };
          const isNew = selected.value === "new";
          if (inputs.value.ownApp && !(await saveApp())) return;
          const { authUrl = "", state = "" } = await service.startOAuth(
            serviceKey(provider().service),
            isNew ? "" : selected.value,
          );
          goesOn();
          if (!page.isOpen) consentUrl.value = authUrl;
          const { code } = await page.ask(authUrl, state);
          const { receipt = "", profile = {}, accounts: found = [] } = await service.finishOAuth(state, code);
          goesOn();
          await catchUp();
          goesOn();
          const before = base();
          const known = before ? profileIdOf(before) : "";
          if (known && profile.id && known !== profile.id && !(await isOtherWanted(before!, profile)))
            throw new ConsentRefused("A conexão ficou como estava: a conta autorizada era outra.");
          const integration = record();
          // A name that somebody gave to the connection stays, or typed before he signed in; that of a page goes with it.
          const isTyped = values.value.connectionName !== loaded.value.connectionName || (before && hasOwnName(before));
          const ownName = isTyped && integration.name !== nameFor(provider()) ? integration.name : "";
          await chosenProfile(integration, receipt, profile, found);
          if (before && known && !(await isOtherPageWanted(before, integration)))
            throw new ConsentRefused("A conexão ficou como estava.");
          goesOn();
          const isSame = !known || known === profile.id;
          settle(await store(ownName && isSame ? withOwnName({ ...integration, name: ownName }) : integration), isNew);
        } finally {
          page.cancel();
          if (consent === page) {
            consentUrl.value = "";
            consent = undefined;
          }
        }
      },
    );
  }

  const isOtherWanted = async ({ name }: IntegrationJson, profile: OAuthAccountJson): Promise<boolean> => {
    const text = `Você entrou como ${profile.name}, e não com a conta de "${name}". O que está programado passará a sair por ela. Trocar a conta?`;
    return (
      (await $confirm(text, {
        title: "Outra conta",
        confirmButtonText: "Trocar a conta",
        cancelButtonText: "Manter a atual",
        type: "warning",
      }).catch(() => "")) === "confirm"
    );
  };

  /** What is planned goes out by the page, and the store counts for the pixel or the property. */
  async function isOtherPageWanted(before: IntegrationJson, after: IntegrationJson): Promise<boolean> {
    const pageOf = ({ connectionFieldValues: kept = {} }: IntegrationJson) =>
      ["page_id", "pixel_id", "measurement_id", "linkedin_organization_id"].map((key) => kept[key] ?? "").join();
    if (pageOf(before) === pageOf(after)) return true;
    const text = `"${before.name}" passará a ser "${after.name}". O que usa esta conexão irá para lá. Trocar?`;
    return (
      (await $confirm(text, {
        title: "Outra escolha",
        confirmButtonText: "Trocar",
        cancelButtonText: "Manter a atual",
        type: "warning",
      }).catch(() => "")) === "confirm"
    );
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
      fail(failure, "Erro ao salvar as credenciais do aplicativo.", "Erro ao salvar credenciais do aplicativo:");
    }
    return false;
  }

  const cancelConsent = () => consent?.cancel();

  /** Meta's guided connection of an official WhatsApp number. */
  const signUp = () =>
    attempt(
      "consent",
      "Erro ao concluir onboarding do WhatsApp Business.",
      "Erro ao concluir onboarding do WhatsApp Business:",
      async () => {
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
        const isNew = selected.value === "new";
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
          emit({
            action: isNew ? "created" : "updated",
            integration: finished.integration ?? stored,
            integrationId: stored.id,
          });
        } catch (failure) {
          // Stored, and yet not ready: the opener shows it, with the reason.
          const named = (failure as { body?: { integration?: IntegrationJson } }).body?.integration;
          const left = named?.id ? named : stored;
          if (left?.id)
            emit({
              action: "failed",
              integration: left,
              integrationId: left.id,
              message: getErrorMessage(failure, "Erro ao concluir onboarding do WhatsApp Business."),
            });
          throw failure;
        }
      },
    );

  // --- What is done with a stored connection

  const retest = () =>
    attempt("retest", "Erro ao retestar conexão da integração.", "Erro ao retestar conexão:", async () => {
      const { id } = current.value ?? {};
      if (!id) return;
      const result = await service.testConnection(id);
      runtime[id] = { status: result.success ? 1 : 3 };
      emit({ action: "retest", result, integrationId: id });
    });

  const setActive = (active: boolean) =>
    attempt(
      "activation",
      "Erro ao atualizar ativação da integração.",
      "Erro ao atualizar ativação da integração:",
      async () => {
        const connection = current.value;
        if (!connection?.id) return;
        const before = activation.value;
        activation.value = active ? "INTEGRATION_ACTIVATION_STATUS_ACTIVE" : "INTEGRATION_ACTIVATION_STATUS_INACTIVE";
        try {
          const stored = await service.updateIntegrationActivation(connection, active);
          activation.value = activationOf(stored);
          keep(stored);
        } catch (failure) {
          activation.value = before;
          throw failure;
        }
      },
    );

  const replace = (change: (one: IntegrationJson) => IntegrationJson) =>
    (connections.value = connections.value.map(change));

  const rename = ({ id }: Account, name: string) =>
    attempt("rename", "Erro ao renomear a conexão.", "Erro ao renomear a conexão:", async () => {
      if (!name.trim()) return;
      const stored = await service.updateIntegrationName(id, name.trim());
      replace((one) => (one.id === id ? { ...one, ...stored, name: stored.name || name.trim() } : one));
      emit({ action: "renamed", integrationId: id });
    });

  const makeDefault = ({ id, integration }: Account) =>
    attempt("default", "Erro ao definir a conta padrão.", "Erro ao definir a conta padrão:", async () => {
      await service.setDefaultIntegration(integration);
      replace((one) => ({ ...one, isDefault: one.id === id }));
      emit({ action: "default-changed", integrationId: id });
    });

  async function verify({ id }: Account, { silent = false } = {}): Promise<void> {
    if (!silent) {
      if (verifying.has(id)) return;
      verifying.add(id);
      error.value = "";
    }
    try {
      const { success, message } = await service.testConnection(id);
      runtime[id] = { status: success ? 1 : 3 };
      const text = message || "Conexão verificada com sucesso.";
      if (!silent) $showMessage({ title: "Integrações", message: text, type: success ? "success" : "error" });
    } catch (failure) {
      runtime[id] = { ...runtime[id], status: 3 };
      if (!silent) fail(failure, "Erro ao verificar status da conexão.", "Erro ao verificar status da conexão:");
    } finally {
      verifying.delete(id);
    }
  }

  const remove = ({ id, alias }: Account) =>
    attempt("delete", "Erro ao excluir a conexão.", "Erro ao excluir a conexão:", async () => {
      const text = `Excluir a conexão "${alias}"? O que usa esta conta deixa de funcionar na hora.`;
      const answer = await $confirm(text, {
        title: "Excluir conexão",
        confirmButtonText: "Excluir",
        cancelButtonText: "Cancelar",
        type: "warning",
      }).catch(() => "");
      if (answer !== "confirm") return;
      await service.crudDelete(id);
      connections.value = connections.value.filter((one) => one.id !== id);
      showList();
      emit({ action: "disconnected", integrationId: id });
    });

  return {
    view,
    selected,
    accounts,
    connections,
    current,
    options,
    option,
    optionKey,
    fields,
    inputs,
    values,
    isChanged,
    savedSecrets,
    certificate,
    activation,
    error,
    busy,
    verifying,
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
    retest,
    setActive,
    rename,
    makeDefault,
    verify,
    remove,
  };
}
