/*
 * Holds what a privacy screen needs about one person's legal texts: those pending, those accepted,
 * the one open for reading and the last error. load() fetches both lists first and then the texts
 * of the accepted versions, which view() needs. Accepting and revoking share one path, change(),
 * which sends, closes the open document and loads everything again. The state belongs to each call
 * of useConsents(), not to the module.
 */
import { computed, ref, shallowRef } from "vue";
import type { AcceptanceJson, PendingTermJson, TermJson } from "#schema/privacy/privacy_pb.js";
import { $alert } from "@/core/dialogs";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { useAppStore } from "@/core/stores/app";
import { getErrorMessage } from "@/core/services/errors";
import { privacyService as service } from "./PrivacyService";

/** A text that is open for reading: one that was accepted, or one that waits for an answer. */
interface OpenDocument {
  title: string;
  content: string;
  acceptance?: AcceptanceJson;
  pending?: PendingTermJson;
}

/**
 * Version "1" of "termos" becomes "termos 1"; both sides of the lookup must build the key here, or
 * no text is found.
 */
const keyOf = (slug = "", version = "") => `${slug} ${version}`;

/** The legal texts of the signed-in person. */
export function useConsents() {
  // Read at each request rather than once, so a later sign-in is followed.
  const subject = () => useAppStore().infoLogin.userId;
  const lists = useLoad();
  const texting = useLoad();
  const error = ref("");
  const pending = shallowRef<PendingTermJson[]>([]);
  const accepted = shallowRef<AcceptanceJson[]>([]);
  const document = shallowRef<OpenDocument>();
  /** The accepted versions as they were published. */
  const texts = shallowRef(new Map<string, TermJson>());

  const textOf = ({ termSlug, termVersion }: AcceptanceJson) => texts.value.get(keyOf(termSlug, termVersion));
  const titleOf = (acceptance: AcceptanceJson) => textOf(acceptance)?.title || acceptance.termSlug || "Documento";

  async function readTexts() {
    // Two accepted versions of one slug need a single request, since getTerm answers with all
    // versions.
    const slugs = [...new Set(accepted.value.map(({ termSlug = "" }) => termSlug))];
    // A text that fails only leaves its versions out of the map; view() then tells the person.
    const answers = await Promise.allSettled(slugs.map((slug) => service.getTerm(slug)));
    const versions = answers.flatMap((answer) => (answer.status === "fulfilled" ? (answer.value.versions ?? []) : []));
    return new Map(versions.map((term) => [keyOf(term.slug, term.version), term]));
  }

  const readLists = () =>
    Promise.allSettled([service.checkPending(subject(), false), service.getAcceptances(subject())]);

  /** Takes over each list that was loaded; a failure of one does not affect the other, and is shown. */
  function takeLists([open, known]: Awaited<ReturnType<typeof readLists>>) {
    // A rejected list keeps the value it had before.
    if (open.status === "fulfilled") pending.value = open.value.pendingTerms ?? [];
    if (known.status === "fulfilled")
      accepted.value = (known.value.acceptances ?? []).filter(({ revokedAt }) => !revokedAt);
    // If both fail, the message is that of the pending list, which stands first.
    const failed = [open, known].find((answer) => answer.status === "rejected");
    if (failed) error.value = getErrorMessage(failed.reason, "Parte dos termos não foi carregada.");
  }

  async function load() {
    if (!subject()) return;
    error.value = "";
    // The order matters: readTexts takes its slugs from `accepted`, which takeLists has to fill
    // first.
    if (await lists.run(readLists, takeLists)) await texting.run(readTexts, (found) => (texts.value = found));
  }

  function view(acceptance: AcceptanceJson) {
    error.value = "";
    const { content } = textOf(acceptance) ?? {};
    // Empty content counts as unavailable too, so no blank document opens.
    if (content) document.value = { title: titleOf(acceptance), content, acceptance };
    else {
      void $alert({
        icon: "warning",
        title: "Documento indisponível",
        text: "Não foi possível carregar o texto desta versão. Tente novamente ou solicite uma cópia pelo canal de privacidade.",
      });
    }
  }

  function read(term: PendingTermJson) {
    error.value = "";
    document.value = { title: term.title ?? "", content: term.content ?? "", pending: term };
  }

  const work = useWork("", "inPlace");
  async function change(send: () => Promise<unknown>, failed: string) {
    const step = async () => {
      error.value = "";
      // When sending fails, the lines below are skipped: the document stays open and the lists
      // stay as they were.
      await send();
      document.value = undefined;
      await load();
    };
    await work.run(step, { lost: (failure) => (error.value = getErrorMessage(failure, failed)) });
  }

  // Version and hash come from the term that was passed in, so the acceptance names exactly the
  // text that was shown.
  const accept = ({ slug, version, contentHash }: PendingTermJson) =>
    change(
      () =>
        service.accept({
          subjectId: subject(),
          termSlug: slug,
          termVersion: version,
          contentHash,
          surface: "privacy_settings",
        }),
      "Erro ao aceitar.",
    );

  // Names the slug only: the request carries no version.
  const revoke = ({ termSlug }: AcceptanceJson) =>
    change(() => service.revoke({ subjectId: subject(), termSlug }), "O consentimento não foi retirado.");

  return {
    loading: computed(() => lists.isBusy),
    isBusy: computed(() => work.isBusy),
    error,
    pending,
    accepted,
    document,
    textOf,
    titleOf,
    load,
    view,
    read,
    accept,
    revoke,
  };
}
