import { computed, ref, shallowRef } from "vue";
import type { PublicationJson, SocialAccountJson, SocialNetworkJson } from "#schema/socialpost/socialpost_pb.js";
import { $alert, $confirm } from "@/core/dialogs";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import { type DateValue, formatDatetime, toDate, toTimestamp } from "@/core/format/dates";
import { countText } from "@/core/format/numbers";
import { getErrorMessage } from "@/core/services/errors";
import { IntegrationsService } from "@/modules/integrations/shared/IntegrationsService";
import type { ProviderEntry } from "@/modules/integrations/shared/providerEntry";
import { isLocked, isOver, networkOf } from "../shared/networks";
import type { SocialPostService } from "../shared/SocialPostService";
import { buildLinkedInFallbackAccounts } from "./linkedInAccounts";
import type { Notify } from "./usePostPublishing";

export type ScheduleMode = "schedule" | "now" | "queue" | "smartq";

export interface NetworkCard {
  value: SocialNetworkJson;
  text: string;
  iconClass: string;
  selected: boolean;
  disabled: boolean;
  accounts: { value: string; text: string }[];
  accountsCount: number;
  accountsLabel: string;
  selectedIntegrationId: string;
}

/** To which networks the open post goes, by which accounts, and when. */
export function usePostDistribution(service: SocialPostService, notify: Notify) {
  const connectedAccounts = shallowRef<SocialAccountJson[]>([]);
  const selectedNetwork = ref<string | null>(null);
  const previewNetwork = ref<string | null>(null);
  const accountPickerNetwork = ref<string | null>(null);
  /** Belongs to the post: a new one begins with a date. */
  const scheduleMode = ref<ScheduleMode>("schedule");
  const perNetworkSchedule = ref(false);
  const globalScheduledAt = ref<string | null>(null);
  const mediaIntegrations = ref({ canvaConnected: false });
  /** Networks whose own text is open; else those that have one. */
  const expandedPubs = ref<Record<string, boolean>>({});
  const integrationsService = new IntegrationsService();
  const showIntegrationModal = ref(false);
  const integrationProvider = shallowRef<ProviderEntry | null>(null);

  const publications = () => service.record.publications ?? [];
  const order = (network?: string) => service.networkOptions.findIndex(({ value }) => value === network);
  const orderedPublications = computed(() => publications().toSorted((a, b) => order(a.network) - order(b.network)));
  const getPublicationByNetwork = (network?: string | null) =>
    publications().find((publication) => publication.network === network);
  const accountsOf = (network: string) => connectedAccounts.value.filter((account) => account.network === network);
  const getAccountsForNetwork = (network: string) =>
    accountsOf(network).map(({ integrationId = "", accountName = "" }) => ({
      value: integrationId,
      text: accountName,
    }));
  const isPublicationLocked = (publication: PublicationJson) => isLocked(publication);
  const canRemove = (publication: PublicationJson) => !isLocked(publication);
  const labelOf = (network: string) => service.getNetworkInfo(network).text;

  async function loadAccounts() {
    try {
      const accounts = await service.listAccounts();
      connectedAccounts.value = accounts;
      const hasLinkedIn = accounts.some(({ network }) => network === "SOCIAL_NETWORK_LINKEDIN");
      if (!hasLinkedIn)
        connectedAccounts.value = [...accounts, ...buildLinkedInFallbackAccounts(await integrationsService.listAll())];
    } catch (error) {
      notify(getErrorMessage(error, "As contas conectadas não puderam ser carregadas."), "error");
    }
  }

  /** Without an answer Canva would look as if it had to be connected anew. */
  const refreshMediaIntegrations = () =>
    loadOrTell(
      "conexão com o Canva",
      () => integrationsService.listAll(),
      (all) => {
        mediaIntegrations.value.canvaConnected = all.some(
          ({ service: key, status }) => key?.toLowerCase() === "canva" && status === "INTEGRATION_STATUS_CONNECTED",
        );
      },
    );

  const getNetworkAccountsLabel = (count: number) => (count ? countText(count, "conta", "contas") : "Conectar");

  const networkCards = computed<NetworkCard[]>(() =>
    service.networkOptions.map(({ value, text, icon }) => {
      const accounts = getAccountsForNetwork(value);
      const publication = getPublicationByNetwork(value);
      return {
        value,
        text,
        iconClass: icon,
        selected: Boolean(publication),
        disabled: !publication && !accounts.length,
        accounts,
        accountsCount: accounts.length,
        accountsLabel: getNetworkAccountsLabel(accounts.length),
        selectedIntegrationId: publication?.integrationId ?? "",
      };
    }),
  );

  // --- Networks and accounts

  /** Tomorrow at ten: whoever wants another time chooses it. */
  const getDefaultSchedule = () => new Date(new Date(Date.now() + 86_400_000).setHours(10, 0, 0, 0)).toISOString();

  const timing = (): Pick<PublicationJson, "publishNow" | "scheduledAt" | "scheduleMode"> => {
    if (scheduleMode.value === "now") return { publishNow: true, scheduledAt: undefined, scheduleMode: "" };
    if (scheduleMode.value !== "schedule")
      return { publishNow: false, scheduledAt: undefined, scheduleMode: scheduleMode.value };
    return { publishNow: false, scheduledAt: globalScheduledAt.value ?? getDefaultSchedule(), scheduleMode: "" };
  };

  const accountMembers = ({ integrationId, accountName, avatarUrl = "" }: SocialAccountJson): PublicationJson => ({
    integrationId,
    accountName,
    accountAvatar: avatarUrl,
  });

  function addPublication(network: SocialNetworkJson, members: PublicationJson = {}) {
    service.record.publications = [
      ...publications(),
      { ...service.getPublicationModel(), network, ...timing(), ...members },
    ];
    if (!perNetworkSchedule.value) syncScheduleFromRecord();
  }

  function selectNetworkWithAccount(network: SocialNetworkJson, integrationId: string) {
    const account = connectedAccounts.value.find((one) => one.integrationId === integrationId);
    if (!account) return notify("Conta não encontrada. Atualize as conexões e tente novamente.", "warning");
    const publication = getPublicationByNetwork(network);
    accountPickerNetwork.value = null;
    if (publication && isPublicationLocked(publication))
      return notify("Essa publicação não pode ser alterada porque já foi publicada.", "warning");
    if (publication) Object.assign(publication, accountMembers(account));
    else addPublication(network, accountMembers(account));
    selectedNetwork.value = network;
    previewNetwork.value ??= network;
  }

  async function removePublication(publication: PublicationJson) {
    if (!publications().includes(publication)) return;
    const drop = () =>
      (service.record.publications = publications().filter(
        (one) => one !== publication && (!publication.id || one.id !== publication.id),
      ));
    if (!service.record.id || !publication.id) return void drop();
    try {
      const post = await service.removePublication(service.record.id, publication.id);
      drop();
      service.take(post);
      notify("Publicação removida!", "success");
    } catch (error) {
      notify(`Erro ao remover publicação: ${getErrorMessage(error, "Erro desconhecido")}`, "error");
    }
  }

  async function togglePublicationNetwork(network: SocialNetworkJson) {
    const publication = getPublicationByNetwork(network);
    if (publication) {
      if (!canRemove(publication))
        return notify("Essa publicação não pode ser removida porque já foi publicada.", "warning");
      await removePublication(publication);
      selectedNetwork.value = publications()[0]?.network ?? null;
      if (previewNetwork.value === network && !getPublicationByNetwork(network))
        previewNetwork.value = selectedNetwork.value;
      return;
    }
    const accounts = accountsOf(network);
    if (!accounts.length)
      return notify(`Conecte uma conta do ${labelOf(network)} antes de selecionar essa rede.`, "warning");
    addPublication(network, accounts.length === 1 ? accountMembers(accounts[0]!) : {});
    selectedNetwork.value = network;
  }

  async function confirmRemoveNetwork(network: SocialNetworkJson) {
    const publication = getPublicationByNetwork(network);
    if (!publication) return;
    const label = labelOf(network);
    if (!canRemove(publication)) {
      const text = `${label} já foi publicado e não pode ser removido deste post. Se você quiser desfazer a publicação, abra a publicação específica na aba Distribuição.`;
      return void $alert({ title: "Não foi possível remover", text, icon: "warning" });
    }
    const question = `Tem certeza que quer remover ${label} deste post? A publicação agendada/rascunho dessa rede será apagada.`;
    const options = {
      title: "Remover rede",
      type: "warning" as const,
      confirmButtonText: "Remover",
      cancelButtonText: "Cancelar",
    };
    if ((await $confirm(question, options).catch(() => "")) === "confirm") await togglePublicationNetwork(network);
  }

  async function openIntegrationByService(key: string) {
    accountPickerNetwork.value = null;
    if (!key) return;
    try {
      const [catalog, own] = await Promise.all([
        integrationsService.listAvailableIntegrations(),
        integrationsService.listAll(),
      ]);
      const entry = catalog.find((one) => one.service?.toLowerCase() === key);
      if (!entry) return notify("Integração não encontrada no catalogo.", "warning");
      integrationProvider.value = {
        ...(entry as ProviderEntry),
        integration: own.find((one) => one.service?.toLowerCase() === key) ?? null,
      };
      showIntegrationModal.value = true;
    } catch (error) {
      console.error("Erro ao carregar provider:", error);
      notify("Erro ao abrir modal de conexão.", "error");
    }
  }
  /** The key of its provider. */
  const networkService = (network: string) => networkOf(network)?.service ?? "";
  const goToConnectNetwork = (network: string) => openIntegrationByService(networkService(network));

  function onNetworkChannelClick(card: NetworkCard) {
    if (!card.accountsCount) {
      accountPickerNetwork.value = null;
      return void goToConnectNetwork(card.value);
    }
    if (card.accountsCount === 1 && !card.selected)
      return selectNetworkWithAccount(card.value, card.accounts[0]!.value);
    const isOpen = accountPickerNetwork.value === card.value;
    accountPickerNetwork.value = isOpen ? null : card.value;
    if (!isOpen) void loadAccounts();
  }

  // --- Dates

  const unlocked = () => publications().filter((one) => !isPublicationLocked(one) && !isOver(one));
  const toComparableDate = (value?: DateValue) => toDate(value);

  function syncScheduleFromRecord() {
    const dates = unlocked().flatMap(({ scheduledAt }) => toComparableDate(scheduledAt)?.toISOString() ?? []);
    const isSame = new Set(dates).size === 1;
    if (dates.length) perNetworkSchedule.value = !isSame;
    globalScheduledAt.value = isSame ? dates[0]! : null;
  }

  /** The mode and the networks of the post that opens, not of the one before. */
  function begin() {
    const open = unlocked();
    const planned = open.find(({ scheduleMode: mode }) => mode)?.scheduleMode as ScheduleMode | undefined;
    scheduleMode.value = open.length && open.every(({ publishNow }) => publishNow) ? "now" : (planned ?? "schedule");
    selectedNetwork.value = orderedPublications.value[0]?.network ?? null;
    previewNetwork.value = selectedNetwork.value;
    accountPickerNetwork.value = null;
    expandedPubs.value = {};
    perNetworkSchedule.value = false;
    syncScheduleFromRecord();
  }

  /** Every publication that is not out yet follows the common choice: without a date of their own they get the usual one. */
  function applySchedule(mode: ScheduleMode) {
    scheduleMode.value = mode;
    for (const publication of unlocked()) Object.assign(publication, timing());
    // Whoever looks at the other ways finds his date again.
    if (mode === "schedule") syncScheduleFromRecord();
  }
  /** A date that is taken away leaves the post without one. */
  function applyDate(date: string | null) {
    globalScheduledAt.value = date;
    for (const publication of unlocked())
      Object.assign(publication, { publishNow: false, scheduledAt: date ?? undefined, scheduleMode: "" });
  }
  /** Back to one date for all: the first of them. */
  function applyPerNetwork(isPerNetwork: boolean) {
    perNetworkSchedule.value = isPerNetwork;
    const dates = unlocked().flatMap(({ scheduledAt }) => toComparableDate(scheduledAt)?.toISOString() ?? []);
    if (!isPerNetwork) applyDate(dates.toSorted()[0] ?? null);
  }

  function getPublicationSummaryText({ status, publishNow, scheduledAt }: PublicationJson): string {
    if (isOver({ status })) return "Para publicar de novo, tire a rede do post e escolha-a outra vez.";
    if (status === "PUBLICATION_STATUS_PUBLISHED") return "Publicado";
    if (publishNow || scheduleMode.value === "now") return "Publicação imediata";
    if (scheduleMode.value === "queue" && !scheduledAt) return "Na fila";
    if (scheduleMode.value === "smartq" && !scheduledAt) return "SmartQ - melhor horário";
    return scheduledAt ? formatDatetime(scheduledAt, "DD/MM/YYYY HH:mm") : "Defina a data e hora";
  }

  const nextScheduleLabel = computed(() => {
    const dates = unlocked()
      .flatMap(({ scheduledAt }) => toTimestamp(scheduledAt) ?? [])
      .toSorted();
    const next = dates[0] ?? globalScheduledAt.value;
    return next ? formatDatetime(next, "DD/MM HH:mm") : "—";
  });

  return {
    connectedAccounts,
    selectedNetwork,
    previewNetwork,
    accountPickerNetwork,
    scheduleMode,
    perNetworkSchedule,
    globalScheduledAt,
    mediaIntegrations,
    expandedPubs,
    showIntegrationModal,
    integrationProvider,
    orderedPublications,
    networkCards,
    nextScheduleLabel,
    getPublicationByNetwork,
    getAccountsForNetwork,
    isPublicationLocked,
    canRemove,
    loadAccounts,
    refreshMediaIntegrations,
    selectNetworkWithAccount,
    togglePublicationNetwork,
    confirmRemoveNetwork,
    openIntegrationByService,
    onNetworkChannelClick,
    syncScheduleFromRecord,
    begin,
    applySchedule,
    applyDate,
    applyPerNetwork,
    getPublicationSummaryText,
  };
}
