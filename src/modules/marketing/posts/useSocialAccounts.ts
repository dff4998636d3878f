/*
 * Reads the accounts a post can go out by and opens the dialog that connects another one. The
 * other functions filter the list that loadAccounts fills, so it is empty until that has run.
 * LinkedIn accounts can also come from the integrations when the service lists none. Connecting
 * goes from a network to its service key, then to the catalog entry the modal shows.
 */
import { ref, shallowRef } from "vue";
import type { SocialAccountJson } from "#schema/socialpost/socialpost_pb.js";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import { useLoad } from "@/core/dialogs/useLoad";
import { IntegrationsService } from "@/modules/integrations/shared/IntegrationsService";
import type { ProviderEntry } from "@/modules/integrations/shared/providerEntry";
import { networkOf } from "../shared/networks";
import type { SocialPostService } from "../shared/SocialPostService";
import { buildLinkedInFallbackAccounts } from "./linkedInAccounts";
import type { Notify } from "./usePostPublishing";

/** By which accounts the company posts, and where it connects another one. */
export function useSocialAccounts(service: SocialPostService, notify: Notify) {
  const integrationsService = new IntegrationsService();
  // Shallow: a change shows when the whole array is replaced, not when something is pushed into
  // it.
  const connectedAccounts = shallowRef<SocialAccountJson[]>([]);
  const mediaIntegrations = ref({ canvaConnected: false });
  const showIntegrationModal = ref(false);
  const integrationProvider = shallowRef<ProviderEntry | null>(null);

  const accountsOf = (network: string) => connectedAccounts.value.filter((account) => account.network === network);
  // Shapes the accounts as options for a picker; a missing id or name becomes an empty string.
  const getAccountsForNetwork = (network: string) =>
    accountsOf(network).map(({ integrationId = "", accountName = "" }) => ({
      value: integrationId,
      text: accountName,
    }));

  const reading = useLoad("", "notice");
  const failed = "As contas conectadas não puderam ser carregadas.";
  async function loadAccounts() {
    const isRead = await reading.run(
      () => service.listAccounts(),
      (accounts) => (connectedAccounts.value = accounts),
      { failed },
    );
    // The second reading is needed only when the first succeeded and brought no LinkedIn account.
    if (!isRead || accountsOf("SOCIAL_NETWORK_LINKEDIN").length) return;
    // Appends to the list just read, so the accounts of the other networks stay.
    await reading.run(
      () => integrationsService.listAll(),
      (all) => (connectedAccounts.value = [...connectedAccounts.value, ...buildLinkedInFallbackAccounts(all)]),
      { failed },
    );
  }

  /** Without an answer Canva would look as if it had to be connected anew. */
  const refreshMediaIntegrations = () =>
    loadOrTell(
      "conexão com o Canva",
      () => integrationsService.listAll(),
      (all) => {
        // An entry for Canva is not enough, it must also be connected; without an entry the result
        // is false.
        mediaIntegrations.value.canvaConnected = all.some(
          ({ service: key, status }) => key?.toLowerCase() === "canva" && status === "INTEGRATION_STATUS_CONNECTED",
        );
      },
    );

  const opening = useLoad("", "notice");
  async function openIntegrationByService(key: string) {
    // goToConnectNetwork passes an empty key when the network has no service, and then nothing
    // opens.
    if (!key) return;
    // Only the entry's side is lowercased, so the key has to arrive in lower case.
    const isIt = (one: { service?: string }) => one.service?.toLowerCase() === key;
    // Both lists are requested at the same time, and if either fails the modal does not open.
    await opening.run(
      () => Promise.all([integrationsService.listAvailableIntegrations(), integrationsService.listAll()]),
      ([catalog, own]) => {
        const entry = catalog.find(isIt);
        if (!entry) return notify("Integração não encontrada no catalogo.", "warning");
        // Joins the catalog entry with the company's own integration, or null if there is none. It
        // is set before the modal is shown, so the modal has its provider from the start.
        integrationProvider.value = { ...(entry as ProviderEntry), integration: own.find(isIt) ?? null };
        showIntegrationModal.value = true;
      },
      { failed: () => "Erro ao abrir modal de conexão." },
    );
  }
  const goToConnectNetwork = (network: string) => openIntegrationByService(networkOf(network)?.service ?? "");

  return {
    connectedAccounts,
    mediaIntegrations,
    showIntegrationModal,
    integrationProvider,
    accountsOf,
    getAccountsForNetwork,
    loadAccounts,
    refreshMediaIntegrations,
    openIntegrationByService,
    goToConnectNetwork,
  };
}
