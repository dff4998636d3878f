/*
 * Approves posts or returns them with a note, and describes the approval state of the open post.
 * The targets are the marked posts or else the open one. applyReview saves the open post first if
 * it is among them and was changed, then reviewEach sends one request per post and gathers the
 * failures. sendBack is the way in for the dialog and goes through applyReview with its note.
 */
import { computed, ref, toRef } from "vue";
import type { ApprovalStatusJson, SocialPostJson } from "#schema/socialpost/socialpost_pb.js";
import { useWork } from "@/core/dialogs/useWork";
import { getErrorMessage } from "@/core/services/errors";
import type { SocialPostService } from "../shared/SocialPostService";
import type { Notify } from "./usePostPublishing";

interface Host {
  service: SocialPostService;
  notify: Notify;
  /** Stores what was typed; false when it was not stored. */
  settle: () => Promise<boolean>;
  /** Reads the open post anew. */
  look: (id: string) => Promise<void>;
  /** Posts marked in the list. */
  selected: () => SocialPostJson[];
  /**
   * Called after a successful review; a returned promise is awaited.
   */
  reload: () => unknown;
}

/** Approves posts, or gives them back with what has to change: the open one, or those marked in the list. */
export function usePostReview({ service, notify, settle, look, selected, reload }: Host) {
  const work = useWork("", "notice");
  const showChangesDialog = ref(false);
  const changesNote = ref("");

  // Marked posts win over the open one. An open post that has no id yet cannot be reviewed, which
  // leaves the list empty.
  const approvalTargets = computed<SocialPostJson[]>(() =>
    selected().length ? selected() : service.record.id ? [service.record] : [],
  );

  // Works through all targets even after a failure and throws once at the end, so the posts before
  // and after a failed one may have been reviewed.
  async function reviewEach(targets: SocialPostJson[], approvalStatus: ApprovalStatusJson, note: string) {
    const failures: string[] = [];
    for (const { id = "", number, revision } of targets) {
      // For the open post the revision comes from the record at its turn, since saving may have
      // moved it on: with 4 in the list and 5 in the record, 5 is sent.
      const isOpen = id === service.record.id;
      try {
        service.take(
          await service.review(id, approvalStatus, note, (isOpen ? service.record.revision : revision) ?? 0),
        );
      } catch (error) {
        // Names the post by its number, or by its id when the number is missing or zero.
        failures.push(`#${number || id}: ${getErrorMessage(error, "erro inesperado")}`);
        // A colleague may have changed the post: reload it.
        if (isOpen) await look(id);
      }
    }
    if (failures.length) throw new Error(`Não foi possível concluir: ${failures.join(" | ")}`);
  }

  async function applyReview(approvalStatus: ApprovalStatusJson, note = ""): Promise<boolean> {
    // A copy, so the round keeps its targets even if the marks change while it waits.
    const targets = [...approvalTargets.value];
    if (!targets.length) {
      notify("Selecione na listagem, ou abra, o post que deseja aprovar.", "warning");
      return false;
    }
    const isDone = await work.run(async () => {
      // Whoever approves the open post approves what he sees.
      const isOpenChanged = targets.some(({ id }) => id === service.record.id) && service.recordChanged();
      // If settle answers false, no post is reviewed, not even the others that are marked.
      return (!isOpenChanged || (await settle())) && reviewEach(targets, approvalStatus, note);
    });
    if (!isDone) return false;
    const [{ number } = {}] = targets;
    // Three targets give "3 posts"; a single one with number 12 gives "Post nº 12", and without a
    // number just "Post".
    const subject = targets.length > 1 ? `${targets.length} posts` : `Post${number ? ` nº ${number}` : ""}`;
    notify(
      `${subject} ${approvalStatus === "APPROVAL_STATUS_APPROVED" ? "aprovado(s)" : "devolvido(s) para ajustes"}.`,
      "success",
    );
    await reload();
    return true;
  }

  async function sendBack() {
    // A note of blanks only counts as empty.
    if (!changesNote.value.trim()) return notify("Escreva o que precisa mudar.", "warning");
    // When the review did not go through, the dialog stays open and the note is kept for another
    // try.
    if (!(await applyReview("APPROVAL_STATUS_CHANGES_REQUESTED", changesNote.value.trim()))) return;
    showChangesDialog.value = false;
    changesNote.value = "";
  }

  const approvalInfo = computed(() => {
    const { approvalStatus = "", approvalByName, approvalBy, approvalAt, approvalNote = "" } = service.record;
    // Empty parts are dropped before joining, so no separator is left standing alone. The name is
    // preferred to approvalBy.
    const who = [approvalByName || approvalBy, service.formatApprovedAt(approvalAt)].filter(Boolean).join(" · ");
    // A missing status falls into the last case, like one still waiting.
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
    approving: toRef(work, "isBusy"),
    showChangesDialog,
    changesNote,
    approvalInfo,
    approvalTargets,
    applyReview,
    sendBack,
  };
}
