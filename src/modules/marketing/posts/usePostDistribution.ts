/*
 * Keeps the choice of networks for the open post and builds the cards that show it. The
 * publications live in service.record; the schedule gets a function that reads them, so both sides
 * work on the same list, and the cards and the sorted list are computed from it. A click on a card
 * leads to connecting an account, adding a publication, or opening or closing the account picker.
 * A new publication takes its timing from the schedule. begin() reads the networks and dates out
 * of the record, so the post must already be in service.record when it is called.
 */
import { computed, ref } from "vue";
import type { PublicationJson, SocialAccountJson, SocialNetworkJson } from "#schema/socialpost/socialpost_pb.js";
import { $alert, $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
import { countText } from "@/core/format/numbers";
import { isLocked } from "../shared/networks";
import type { SocialPostService } from "../shared/SocialPostService";
import type { Notify } from "./usePostPublishing";
import { usePostSchedule } from "./usePostSchedule";
import { useSocialAccounts } from "./useSocialAccounts";

/**
 * A snapshot computed from the record and the accounts: writing to a card does not change the
 * post.
 */
interface NetworkCard {
  value: SocialNetworkJson;
  text: string;
  iconClass: string;
  selected: boolean;
  disabled: boolean;
  accounts: { value: string; text: string }[];
  accountsCount: number;
  accountsLabel: string;
  /**
   * Empty when the network has no publication, or has one without an account yet.
   */
  selectedIntegrationId: string;
}

/** To which networks the open post goes, by which accounts, and when. */
export function usePostDistribution(service: SocialPostService, notify: Notify) {
  const publications = () => service.record.publications ?? [];
  const accounts = useSocialAccounts(service, notify);
  // Gets the function and not its result, because adding and removing replace the array in the
  // record.
  const schedule = usePostSchedule(publications);
  const { connectedAccounts, accountsOf, getAccountsForNetwork } = accounts;
  const selectedNetwork = ref<string | null>(null);
  const previewNetwork = ref<string | null>(null);
  // Holds one network at most, so opening one picker closes the other.
  const accountPickerNetwork = ref<string | null>(null);
  /** Networks whose own text was opened or closed by hand; by default it is open where there is one. */
  const expandedPubs = ref<Record<string, boolean>>({});

  // A network that is not among the options gets -1 and therefore sorts before the known ones.
  const order = (network?: string) => service.networkOptions.findIndex(({ value }) => value === network);
  // toSorted works on a copy, so the order stored in the record stays as it is.
  const orderedPublications = computed(() => publications().toSorted((a, b) => order(a.network) - order(b.network)));
  const getPublicationByNetwork = (network?: string | null) =>
    publications().find((publication) => publication.network === network);
  const isPublicationLocked = (publication: PublicationJson) => isLocked(publication);
  const canRemove = (publication: PublicationJson) => !isLocked(publication);
  const labelOf = (network: string) => service.getNetworkInfo(network).text;

  // Zero is falsy and gives the invitation to connect instead of a count.
  const getNetworkAccountsLabel = (count: number) => (count ? countText(count, "conta", "contas") : "Conectar");

  const networkCards = computed<NetworkCard[]>(() =>
    service.networkOptions.map(({ value, text, icon }) => {
      // Inside this callback the name stands for the accounts of one network and hides the
      // composable's own.
      const accounts = getAccountsForNetwork(value);
      const publication = getPublicationByNetwork(value);
      // A network without accounts stays enabled while it has a publication, so that it can still
      // be operated after its account is gone.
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

  const accountMembers = ({ integrationId, accountName, avatarUrl = "" }: SocialAccountJson): PublicationJson => ({
    integrationId,
    accountName,
    accountAvatar: avatarUrl,
  });

  // The later spreads win: the model gives the defaults, then come network and timing, and the
  // account members last.
  function addPublication(network: SocialNetworkJson, members: PublicationJson = {}) {
    service.record.publications = [
      ...publications(),
      { ...service.getPublicationModel(), network, ...schedule.timing(), ...members },
    ];
    // Skipped when each network has its own date: the sync would switch that mode off as soon as
    // the dates happen to be equal.
    if (!schedule.perNetworkSchedule.value) schedule.syncScheduleFromRecord();
  }

  // Adds the network with this account, or gives the account to the publication it already has.
  function selectNetworkWithAccount(network: SocialNetworkJson, integrationId: string) {
    const account = connectedAccounts.value.find((one) => one.integrationId === integrationId);
    if (!account) return notify("Conta não encontrada. Atualize as conexões e tente novamente.", "warning");
    const publication = getPublicationByNetwork(network);
    // Closed before the lock is checked, so a refusal closes the picker too; an unknown account
    // leaves it open.
    accountPickerNetwork.value = null;
    if (publication && isPublicationLocked(publication))
      return notify("Essa publicação não pode ser alterada porque já foi publicada.", "warning");
    // Changes the existing object in place, so its id, date and other members stay.
    if (publication) Object.assign(publication, accountMembers(account));
    else addPublication(network, accountMembers(account));
    selectedNetwork.value = network;
    // Sets the preview only while there is none; a network already being previewed is kept.
    previewNetwork.value ??= network;
  }

  async function removePublication(publication: PublicationJson) {
    // Compares objects, not ids.
    if (!publications().includes(publication)) return;
    // Compares by id as well as by object, because the record may hold another object for the same
    // stored publication by the time the service answers. Without an id the object alone decides.
    const drop = () =>
      (service.record.publications = publications().filter(
        (one) => one !== publication && (!publication.id || one.id !== publication.id),
      ));
    const postId = service.record.id;
    // With no id on the post or the publication there is nothing to remove through the service, so
    // the local list is enough.
    if (!postId || !publication.id) return void drop();
    // The service goes first: if it throws, drop() is not reached and the publication stays in the
    // post.
    const remove = async () => {
      const post = await service.removePublication(postId, publication.id!);
      drop();
      service.take(post);
    };
    await useWork("", "notice").run(remove, {
      done: "Publicação removida!",
      failed: (reason) => `Erro ao remover publicação: ${reason || "Erro desconhecido"}`,
    });
  }

  async function togglePublicationNetwork(network: SocialNetworkJson) {
    const publication = getPublicationByNetwork(network);
    if (publication) {
      if (!canRemove(publication))
        return notify("Essa publicação não pode ser removida porque já foi publicada.", "warning");
      await removePublication(publication);
      // Takes the first in the record's order, which can differ from the sorted one; null when
      // none is left.
      selectedNetwork.value = publications()[0]?.network ?? null;
      // Looks again, because a failed removal leaves the publication there and the preview should
      // then stay on it.
      if (previewNetwork.value === network && !getPublicationByNetwork(network))
        previewNetwork.value = selectedNetwork.value;
      return;
    }
    const accounts = accountsOf(network);
    if (!accounts.length)
      return notify(`Conecte uma conta do ${labelOf(network)} antes de selecionar essa rede.`, "warning");
    // One account is filled in at once; with two or more the publication starts without one and
    // the user has to pick.
    addPublication(network, accounts.length === 1 ? accountMembers(accounts[0]!) : {});
    selectedNetwork.value = network;
  }

  async function confirmRemoveNetwork(network: SocialNetworkJson) {
    const publication = getPublicationByNetwork(network);
    if (!publication) return;
    const label = labelOf(network);
    // A locked network gets an explanation instead of a question whose answer could not be carried
    // out.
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
    if (await agrees($confirm(question, options))) await togglePublicationNetwork(network);
  }

  // Replaces the function of the same name in the returned object and closes the picker first.
  function openIntegrationByService(key: string) {
    accountPickerNetwork.value = null;
    return accounts.openIntegrationByService(key);
  }

  function onNetworkChannelClick(card: NetworkCard) {
    if (!card.accountsCount) {
      // goToConnectNetwork calls the inner function, not the wrapper above, so the picker has to
      // be closed here.
      accountPickerNetwork.value = null;
      return void accounts.goToConnectNetwork(card.value);
    }
    // With a single account there is nothing to choose. If the network is already selected, the
    // click opens the picker instead.
    if (card.accountsCount === 1 && !card.selected)
      return selectNetworkWithAccount(card.value, card.accounts[0]!.value);
    const isOpen = accountPickerNetwork.value === card.value;
    accountPickerNetwork.value = isOpen ? null : card.value;
    // Not awaited: the picker opens with the accounts already known, and the list follows when it
    // has been read.
    if (!isOpen) void accounts.loadAccounts();
  }

  /** The networks and dates of the post that opens, not of the one before. */
  function begin() {
    // Uses the sorted list, so the first network in the order of the options is selected.
    selectedNetwork.value = orderedPublications.value[0]?.network ?? null;
    previewNetwork.value = selectedNetwork.value;
    accountPickerNetwork.value = null;
    expandedPubs.value = {};
    schedule.beginSchedule();
  }

  // The spreads come first so that the members named below them win, which
  // openIntegrationByService relies on.
  return {
    ...accounts,
    ...schedule,
    selectedNetwork,
    previewNetwork,
    accountPickerNetwork,
    expandedPubs,
    orderedPublications,
    networkCards,
    getPublicationByNetwork,
    isPublicationLocked,
    canRemove,
    selectNetworkWithAccount,
    togglePublicationNetwork,
    confirmRemoveNetwork,
    openIntegrationByService,
    onNetworkChannelClick,
    begin,
  };
}
