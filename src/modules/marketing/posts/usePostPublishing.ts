/*
 * Sends the publications of the open post out and takes them down, singly or together. Publishing
 * first stores the post through settle, then reads the publications from service.record again,
 * checks approval and limits, and calls the service. The answers go back through service.take, and
 * the status then found in the record decides what the user is told. Unpublishing asks for
 * confirmation and does not save first. The record is shared state that changes between the steps,
 * so publications are looked up again after an await and not kept.
 */
import { computed, toRef } from "vue";
import type { PublicationJson } from "#schema/socialpost/socialpost_pb.js";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
import { escapeHtml } from "@/core/format/html";
import { getErrorMessage } from "@/core/services/errors";
import { useAlertStore } from "@/core/stores/alert";
import { isApproved, isLive, isPending } from "../shared/networks";
import type { SocialPostService } from "../shared/SocialPostService";
import { limitFaults } from "./limits";

export type Notify = (text: string, type: "success" | "warning" | "error") => void;

interface Host {
  service: SocialPostService;
  notify: Notify;
  /** Stores what was typed; false when it was not stored. */
  settle: () => Promise<boolean>;
}

/** Puts the open post on its networks and takes it off. One step after the other. */
export function usePostPublishing({ service, notify, settle }: Host) {
  // Three separate states, so that a single action and the two collective ones show as busy
  // independently.
  const single = useWork("", "notice");
  const publishingAll = useWork("", "notice");
  const unpublishingAll = useWork("", "notice");

  // With html the plain message is left out, so callers that pass html can give an empty message.
  const alert = (title: string, message: string, html?: string) =>
    useAlertStore().show({ title, message: html ? undefined : message, html, type: "warning" });
  const labelOf = ({ network }: PublicationJson) => service.getNetworkInfo(network).text;
  const publications = () => service.record.publications ?? [];

  const postApproved = computed(() => isApproved(service.record));
  // The reviewer's note is added after a colon: the note "Trocar a foto" gives "devolvido para
  // ajustes: Trocar a foto." Without a note the sentence simply ends. Any status other than
  // changes requested gets the second text.
  const approvalBlocker = () =>
    service.record.approvalStatus === "APPROVAL_STATUS_CHANGES_REQUESTED"
      ? `O post foi devolvido para ajustes${service.record.approvalNote ? `: ${service.record.approvalNote}` : ""}. Depois de ajustar, peça nova aprovação.`
      : "O post ainda não foi aprovado. Peça a aprovação de quem revisa as publicações.";
  const canPublishNow = (publication: PublicationJson) => isPending(publication);
  const canUnpublish = (publication: PublicationJson) => isLive(publication);

  /** The publication as the stored post has it: saving may have given it its id. */
  const current = ({ id, network }: PublicationJson) =>
    publications().find((one) => (id ? one.id === id : one.network === network));

  // Takes what was on the screen as a pointer only; what goes out is looked up after saving.
  async function publishNow(asked: PublicationJson) {
    if (single.isBusy) return;
    // These two checks need no saving, so they come before settle and a refusal here stores
    // nothing.
    const { id, medias } = service.record;
    if (!id) return notify("Salve o post antes de publicar", "warning");
    // An entry with neither url nor fileId does not count as media.
    if (asked.network === "SOCIAL_NETWORK_INSTAGRAM" && !medias?.some(({ url, fileId }) => url || fileId)) {
      return notify(`${labelOf(asked)} requer pelo menos uma mídia (imagem ou vídeo) para publicar.`, "warning");
    }
    const publish = async () => {
      // Save first, so that the post on the screen is the one that goes out.
      if (!(await settle())) return;
      // Looked up after settle, since a publication added just now has no id until it is stored.
      const publication = current(asked);
      if (!publication?.id) return notify("Salve o post antes de publicar para gerar o ID da publicação.", "warning");
      // Judged after saving, on the record as it then stands. Returning here ends the work without
      // an error, as the alert has told the user already.
      if (!postApproved.value) return void alert("Publicação bloqueada", approvalBlocker());
      // Shows the first fault only; undefined means there is none.
      const [fault] = limitFaults(service, publication);
      if (fault) return void alert(fault.title, fault.text);
      // Feeds the returned busy ref. It is set after the checks, once the publication is known by
      // its id.
      single.doing = publication.id;
      const { socialPost } = await service.publishNow(id, publication.id);
      service.take(socialPost);
      // The call can succeed although the network refused the post, so the status in the record
      // decides between error and success.
      const now = current(publication);
      if (now?.status === "PUBLICATION_STATUS_FAILED") notify(`Erro ao publicar: ${now.errorMessage}`, "error");
      else notify("Publicação iniciada!", "success");
    };
    const failed = (reason: string) => `Erro ao publicar: ${reason || "Erro desconhecido"}`;
    await single.run(publish, { failed, lost: () => void look(id) });
  }

  /** An answer may have got lost on its way: the post tells how it stands. */
  async function look(id: string) {
    // A failed reading is swallowed and becomes undefined, so look does not reject because of it.
    const post = await service.crudGet(id).catch(() => undefined);
    service.take(post);
  }

  // The missing approval comes first, then one line for each fault of each target. An empty list
  // means that publishing may start.
  const publishBlockers = (targets: readonly PublicationJson[]): string[] => [
    ...(postApproved.value ? [] : [approvalBlocker()]),
    ...targets.flatMap((publication) => limitFaults(service, publication).map(({ line }) => line)),
  ];

  async function publishNowAll() {
    if (!service.record.id) return notify("Salve o post antes de publicar", "warning");
    await publishingAll.run(async () => {
      if (!(await settle())) return;
      // Read after settle, so publications that got their id by saving are included; those still
      // without one are left out.
      const targets = publications().filter((publication) => canPublishNow(publication) && publication.id);
      if (!targets.length) return notify("Nenhuma publicação pendente para publicar agora.", "warning");
      const blockers = publishBlockers(targets);
      // One blocker stops the whole round: with three networks and one text too long, none of the
      // three goes out.
      if (blockers.length) {
        // The lines can hold text typed by people, such as the approval note, and are put into
        // HTML, so they are escaped first.
        const list = blockers.map((blocker) => `<li>${escapeHtml(blocker)}</li>`).join("");
        const text = `<p>Nenhuma rede foi publicada. Antes de publicar:</p><ul>${list}</ul>`;
        return void alert("Publicação bloqueada", "", text);
      }
      const failures = await publishEach(targets);
      if (failures.length) notify(`Publicação iniciada com falhas: ${failures.join(" | ")}`, "warning");
      else notify("Publicação iniciada em todas as redes!", "success");
    });
  }

  /** Publishes one after the other, also after a failure. Answers what went wrong. */
  async function publishEach(targets: readonly PublicationJson[]): Promise<string[]> {
    const id = service.record.id!;
    const failures: string[] = [];
    for (const target of targets) {
      // The answer for the previous target may have changed the record, so each one is looked up
      // again and skipped if it is gone or no longer pending.
      const publication = current(target);
      if (!publication || !canPublishNow(publication)) continue;
      try {
        service.take((await service.publishNow(id, publication.id!)).socialPost);
        // Has to come after take, which brings in the status this answer reports.
        const now = current(publication);
        if (now?.status === "PUBLICATION_STATUS_FAILED") failures.push(`${labelOf(now)}: ${now.errorMessage}`);
      } catch (error) {
        // Caught inside the loop, so the next target still gets its turn: if the second of three
        // throws, the third is tried and the list holds one entry.
        failures.push(getErrorMessage(error, `Erro ao publicar pub=${publication.id}`));
      }
    }
    return failures;
  }

  // Adds the same warning to the question of both callers, because taking a post down cannot be
  // undone.
  async function confirmUnpublish(question: string): Promise<boolean> {
    const warning =
      " O post sai do ar na rede e não tem como voltar atrás: publicar de novo cria uma publicação nova, sem os comentários e curtidas atuais.";
    const options = {
      title: "Despublicar",
      type: "warning" as const,
      confirmButtonText: "Despublicar",
      cancelButtonText: "Cancelar",
    };
    return agrees($confirm(question + warning, options));
  }

  // Lets errors through: the single action leaves them to run, the collective one collects them.
  async function applyUnpublish(publicationId: string) {
    service.take((await service.unpublish(service.record.id!, publicationId)).socialPost);
  }

  async function unpublish(publication: PublicationJson) {
    const label = labelOf(publication);
    // Busy is tested before asking, so no question appears while another single action runs.
    if (single.isBusy || !(await confirmUnpublish(`Apagar o post do ${label}?`))) return;
    await single.run(() => applyUnpublish(publication.id!), {
      done: `Post apagado do ${label}.`,
      failed: (reason) => `Erro ao despublicar: ${reason || "Erro desconhecido"}`,
      as: publication.id,
    });
  }

  async function unpublishAll() {
    // Fixed before the question is asked, so the networks named in it are the ones taken down.
    const targets = publications().filter(canUnpublish);
    if (!targets.length) return notify("Nenhuma publicação no ar para despublicar.", "warning");
    if (unpublishingAll.isBusy || !(await confirmUnpublish(`Apagar o post de ${targets.map(labelOf).join(", ")}?`)))
      return;
    await unpublishingAll.run(async () => {
      const failures: string[] = [];
      // One call after the other; the catch on each call keeps a failure from stopping the rest.
      for (const { id } of targets)
        await applyUnpublish(id!).catch((error) =>
          failures.push(getErrorMessage(error, `Erro ao despublicar pub=${id}`)),
        );
      if (failures.length) notify(`Despublicação concluída com falhas: ${failures.join(" | ")}`, "warning");
      else notify("Post apagado das redes selecionadas.", "success");
    });
  }

  // toRef keeps these values tied to the work objects; copying isBusy would freeze it at its value
  // of this moment.
  return {
    publishingNowAll: toRef(publishingAll, "isBusy"),
    unpublishingAll: toRef(unpublishingAll, "isBusy"),
    /** The publication that is going up or down. */
    busy: toRef(single, "doing"),
    postApproved,
    approvalBlocker,
    canPublishNow,
    canUnpublish,
    publishNow,
    publishNowAll,
    unpublish,
    unpublishAll,
    look,
    publishBlockers,
  };
}
