import { ref, shallowRef } from "vue";
import type { AcceptanceJson, PendingTermJson, TermJson } from "#schema/privacy/privacy_pb.js";
import { $alert } from "@/core/dialogs";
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

const keyOf = (slug = "", version = "") => `${slug} ${version}`;

/** The legal texts of the signed-in person. */
export function useConsents() {
  const subject = () => useAppStore().infoLogin.userId;
  const loading = ref(false);
  const error = ref("");
  const pending = shallowRef<PendingTermJson[]>([]);
  const accepted = shallowRef<AcceptanceJson[]>([]);
  const document = shallowRef<OpenDocument>();
  /** The accepted versions as they were published. */
  const texts = shallowRef(new Map<string, TermJson>());

  const textOf = ({ termSlug, termVersion }: AcceptanceJson) => texts.value.get(keyOf(termSlug, termVersion));
  const titleOf = (acceptance: AcceptanceJson) => textOf(acceptance)?.title || acceptance.termSlug || "Documento";

  async function loadTexts() {
    const slugs = [...new Set(accepted.value.map(({ termSlug = "" }) => termSlug))];
    const answers = await Promise.allSettled(slugs.map((slug) => service.getTerm(slug)));
    const versions = answers.flatMap((answer) => (answer.status === "fulfilled" ? (answer.value.versions ?? []) : []));
    texts.value = new Map(versions.map((term) => [keyOf(term.slug, term.version), term]));
  }

  async function load() {
    if (!subject()) return;
    loading.value = true;
    error.value = "";
    const [open, known] = await Promise.allSettled([
      service.checkPending(subject(), false),
      service.getAcceptances(subject()),
    ]);
    if (open.status === "fulfilled") pending.value = open.value.pendingTerms ?? [];
    if (known.status === "fulfilled") {
      accepted.value = (known.value.acceptances ?? []).filter(({ revokedAt }) => !revokedAt);
      await loadTexts();
    }
    const failed = [open, known].find((answer) => answer.status === "rejected");
    if (failed) error.value = getErrorMessage(failed.reason, "Parte dos termos não foi carregada.");
    loading.value = false;
  }

  function view(acceptance: AcceptanceJson) {
    error.value = "";
    const { content } = textOf(acceptance) ?? {};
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

  const isBusy = ref(false);
  async function change(run: () => Promise<unknown>, fallback: string) {
    if (isBusy.value) return;
    isBusy.value = true;
    error.value = "";
    try {
      await run();
      document.value = undefined;
      await load();
    } catch (failure) {
      error.value = getErrorMessage(failure, fallback);
    } finally {
      isBusy.value = false;
    }
  }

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

  const revoke = ({ termSlug }: AcceptanceJson) =>
    change(() => service.revoke({ subjectId: subject(), termSlug }), "O consentimento não foi retirado.");

  return { loading, isBusy, error, pending, accepted, document, textOf, titleOf, load, view, read, accept, revoke };
}
