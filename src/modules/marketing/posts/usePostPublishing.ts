import { computed, ref } from "vue";
import type { ApprovalStatusJson, PublicationJson, SocialPostJson } from "#schema/socialpost/socialpost_pb.js";
import { $confirm } from "@/core/dialogs";
import { escapeHtml } from "@/core/format/html";
import { getErrorMessage } from "@/core/services/errors";
import { useAlertStore } from "@/core/stores/alert";
import { getMediaLimit, isApproved, isLive, isPending } from "../shared/networks";
import type { SocialPostService } from "../shared/SocialPostService";

export type Notify = (text: string, type: "success" | "warning" | "error") => void;

interface Host {
  service: SocialPostService;
  notify: Notify;
  /** Stores what was typed; false when it was not stored. */
  settle: () => Promise<boolean>;
  /** Posts marked in the list. */
  selected: () => SocialPostJson[];
  reload: () => unknown;
}

/** Puts the open post on its networks and takes it off, and has it approved. One step after the other. */
export function usePostPublishing({ service, notify, settle, selected, reload }: Host) {
  const publishingNowAll = ref(false);
  const unpublishingAll = ref(false);
  const approving = ref(false);
  const busy = ref<string>("");
  const showChangesDialog = ref(false);
  const changesNote = ref("");

  const alert = (title: string, message: string, html?: string) =>
    useAlertStore().show({ title, message: html ? undefined : message, html, type: "warning" });
  const labelOf = ({ network }: PublicationJson) => service.getNetworkInfo(network).text;
  const publications = () => service.record.publications ?? [];

  const postApproved = computed(() => isApproved(service.record));
  const approvalBlocker = () =>
    service.record.approvalStatus === "APPROVAL_STATUS_CHANGES_REQUESTED"
      ? `O post foi devolvido para ajustes${service.record.approvalNote ? `: ${service.record.approvalNote}` : ""}. Depois de ajustar, peça nova aprovação.`
      : "O post ainda não foi aprovado. Peça a aprovação de quem revisa as publicações.";
  const canPublishNow = (publication: PublicationJson) => isPending(publication);
  const canUnpublish = (publication: PublicationJson) => isLive(publication);

  const mediaLimitStatus = ({ network }: PublicationJson) => {
    const [count, limit] = [service.record.medias?.length ?? 0, getMediaLimit(network)];
    return { count, limit, over: count > limit };
  };
  const contentLimitStatus = (publication: PublicationJson) => {
    const [used, limit] = [
      service.publishedContentFor(service.record, publication).length,
      service.getCharacterLimit(publication.network),
    ];
    return { used, limit, over: used > limit };
  };

  function blockIfMediaOverLimit(publication: PublicationJson): boolean {
    const { count, limit, over } = mediaLimitStatus(publication);
    const label = labelOf(publication);
    const most = limit === 1 ? "1 imagem" : `${limit} imagens`;
    if (over)
      void alert(
        `Limite de mídias do ${label}`,
        `O ${label} aceita no máximo ${most} por post, mas este post tem ${count}. Remova mídias ou tire o ${label} da distribuição para publicar.`,
      );
    return over;
  }

  function blockIfContentOverLimit(publication: PublicationJson): boolean {
    const { used, limit, over } = contentLimitStatus(publication);
    const label = labelOf(publication);
    if (over)
      void alert(
        `Limite de caracteres do ${label}`,
        `O texto tem ${used} caracteres já contando as hashtags, e o ${label} aceita no máximo ${limit}. Reduza o texto ou tire o ${label} da distribuição para publicar.`,
      );
    return over;
  }

  /** The publication as the stored post has it: saving may have given it its id. */
  const current = ({ id, network }: PublicationJson) =>
    publications().find((one) => (id ? one.id === id : one.network === network));

  async function publishNow(asked: PublicationJson) {
    if (busy.value) return;
    const { record } = service;
    if (!record.id) return notify("Salve o post antes de publicar", "warning");
    if (asked.network === "SOCIAL_NETWORK_INSTAGRAM" && !record.medias?.some(({ url, fileId }) => url || fileId)) {
      return notify(`${labelOf(asked)} requer pelo menos uma mídia (imagem ou vídeo) para publicar.`, "warning");
    }
    // What is on the screen is what goes out.
    if (!(await settle())) return;
    const publication = current(asked);
    if (!publication?.id) return notify("Salve o post antes de publicar para gerar o ID da publicação.", "warning");
    if (!postApproved.value) return void alert("Publicação bloqueada", approvalBlocker());
    if (blockIfMediaOverLimit(publication) || blockIfContentOverLimit(publication)) return;
    busy.value = publication.id;
    try {
      const { socialPost } = await service.publishNow(record.id, publication.id);
      service.take(socialPost);
      const now = current(publication);
      if (now?.status === "PUBLICATION_STATUS_FAILED") notify(`Erro ao publicar: ${now.errorMessage}`, "error");
      else notify("Publicação iniciada!", "success");
    } catch (error) {
      notify(`Erro ao publicar: ${getErrorMessage(error, "Erro desconhecido")}`, "error");
      await look(record.id);
    } finally {
      busy.value = "";
    }
  }

  /** An answer may have got lost on its way: the post tells how it stands. */
  async function look(id: string) {
    const post = await service.crudGet(id).catch(() => undefined);
    service.take(post);
  }

  function publishBlockers(targets: readonly PublicationJson[]): string[] {
    const limits = targets.flatMap((publication) => {
      const [media, text] = [mediaLimitStatus(publication), contentLimitStatus(publication)];
      return [
        ...(media.over ? [`${labelOf(publication)}: ${media.count} mídias, o limite é ${media.limit}`] : []),
        ...(text.over ? [`${labelOf(publication)}: ${text.used} caracteres, o limite é ${text.limit}`] : []),
      ];
    });
    return [...(postApproved.value ? [] : [approvalBlocker()]), ...limits];
  }

  async function publishNowAll() {
    if (publishingNowAll.value) return;
    if (!service.record.id) return notify("Salve o post antes de publicar", "warning");
    publishingNowAll.value = true;
    try {
      if (!(await settle())) return;
      const targets = publications().filter((publication) => canPublishNow(publication) && publication.id);
      if (!targets.length) return notify("Nenhuma publicação pendente para publicar agora.", "warning");
      const blockers = publishBlockers(targets);
      if (blockers.length) {
        const list = blockers.map((blocker) => `<li>${escapeHtml(blocker)}</li>`).join("");
        return void alert(
          "Publicação bloqueada",
          "",
          `<p>Nenhuma rede foi publicada. Antes de publicar:</p><ul>${list}</ul>`,
        );
      }
      const { id } = service.record;
      const failures: string[] = [];
      for (const target of targets) {
        const publication = current(target);
        if (!publication || !canPublishNow(publication)) continue;
        try {
          service.take((await service.publishNow(id, publication.id!)).socialPost);
          const now = current(publication);
          if (now?.status === "PUBLICATION_STATUS_FAILED") failures.push(`${labelOf(now)}: ${now.errorMessage}`);
        } catch (error) {
          failures.push(getErrorMessage(error, `Erro ao publicar pub=${publication.id}`));
        }
      }
      if (failures.length) notify(`Publicação iniciada com falhas: ${failures.join(" | ")}`, "warning");
      else notify("Publicação iniciada em todas as redes!", "success");
    } finally {
      publishingNowAll.value = false;
    }
  }

  async function confirmUnpublish(question: string): Promise<boolean> {
    const warning =
      " O post sai do ar na rede e não tem como voltar atrás: publicar de novo cria uma publicação nova, sem os comentários e curtidas atuais.";
    const options = {
      title: "Despublicar",
      type: "warning" as const,
      confirmButtonText: "Despublicar",
      cancelButtonText: "Cancelar",
    };
    return (await $confirm(question + warning, options).catch(() => "")) === "confirm";
  }

  async function applyUnpublish(publicationId: string) {
    service.take((await service.unpublish(service.record.id!, publicationId)).socialPost);
  }

  async function unpublish(publication: PublicationJson) {
    const label = labelOf(publication);
    if (busy.value || !(await confirmUnpublish(`Apagar o post do ${label}?`))) return;
    busy.value = publication.id!;
    try {
      await applyUnpublish(publication.id!);
      notify(`Post apagado do ${label}.`, "success");
    } catch (error) {
      notify(`Erro ao despublicar: ${getErrorMessage(error, "Erro desconhecido")}`, "error");
    } finally {
      busy.value = "";
    }
  }

  async function unpublishAll() {
    const targets = publications().filter(canUnpublish);
    if (!targets.length) return notify("Nenhuma publicação no ar para despublicar.", "warning");
    if (unpublishingAll.value || !(await confirmUnpublish(`Apagar o post de ${targets.map(labelOf).join(", ")}?`)))
      return;
    unpublishingAll.value = true;
    const failures: string[] = [];
    for (const { id } of targets)
      await applyUnpublish(id!).catch((error) =>
        failures.push(getErrorMessage(error, `Erro ao despublicar pub=${id}`)),
      );
    unpublishingAll.value = false;
    if (failures.length) notify(`Despublicação concluída com falhas: ${failures.join(" | ")}`, "warning");
    else notify("Post apagado das redes selecionadas.", "success");
  }

  // --- Review

  const approvalTargets = computed<SocialPostJson[]>(() =>
    selected().length ? selected() : service.record.id ? [service.record] : [],
  );

  async function applyReview(approvalStatus: ApprovalStatusJson, note = ""): Promise<boolean> {
    const targets = [...approvalTargets.value];
    if (!targets.length) {
      notify("Selecione na listagem, ou abra, o post que deseja aprovar.", "warning");
      return false;
    }
    if (approving.value) return false;
    approving.value = true;
    const failures: string[] = [];
    try {
      // Whoever approves the open post approves what he sees.
      if (targets.some(({ id }) => id === service.record.id) && service.recordChanged() && !(await settle()))
        return false;
      for (const { id = "", number, revision } of targets) {
        const isOpen = id === service.record.id;
        try {
          service.take(
            await service.review(id, approvalStatus, note, (isOpen ? service.record.revision : revision) ?? 0),
          );
        } catch (error) {
          failures.push(`#${number || id}: ${getErrorMessage(error, "erro inesperado")}`);
          // Somebody else may have changed it.
          if (isOpen) await look(id);
        }
      }
    } finally {
      approving.value = false;
    }
    if (failures.length) {
      notify(`Não foi possível concluir: ${failures.join(" | ")}`, "error");
      return false;
    }
    const [{ number } = {}] = targets;
    const subject = targets.length > 1 ? `${targets.length} posts` : `Post${number ? ` nº ${number}` : ""}`;
    notify(
      `${subject} ${approvalStatus === "APPROVAL_STATUS_APPROVED" ? "aprovado(s)" : "devolvido(s) para ajustes"}.`,
      "success",
    );
    await reload();
    return true;
  }

  async function sendBack() {
    if (!changesNote.value.trim()) return notify("Escreva o que precisa mudar.", "warning");
    if (!(await applyReview("APPROVAL_STATUS_CHANGES_REQUESTED", changesNote.value.trim()))) return;
    showChangesDialog.value = false;
    changesNote.value = "";
  }

  const approvalInfo = computed(() => {
    const { approvalStatus = "", approvalByName, approvalBy, approvalAt, approvalNote = "" } = service.record;
    const who = [approvalByName || approvalBy, service.formatApprovedAt(approvalAt)].filter(Boolean).join(" · ");
    const color =
      approvalStatus === "APPROVAL_STATUS_APPROVED"
        ? "var(--success)"
        : approvalStatus === "APPROVAL_STATUS_CHANGES_REQUESTED"
          ? "var(--danger)"
          : "var(--warning)";
    return {
      label: [service.getApprovalInfo(approvalStatus).label, who].filter(Boolean).join(" · "),
      note: approvalNote,
      color,
    };
  });

  return {
    publishingNowAll,
    unpublishingAll,
    approving,
    busy,
    showChangesDialog,
    changesNote,
    postApproved,
    approvalBlocker,
    approvalInfo,
    approvalTargets,
    canPublishNow,
    canUnpublish,
    publishNow,
    publishNowAll,
    unpublish,
    unpublishAll,
    applyReview,
    sendBack,
    look,
    publishBlockers,
  };
}
