/*
 * Runs the commands on a client company: entering it as support, judging its brand, moving it to
 * another reseller, blocking, unblocking and changing its code. Apart from entering, each one goes
 * through the given service inside a work object, which also tells the dialog whether it is busy.
 * A command reports success only after its call has resolved, and most then reread the company so
 * that the list and the open record agree. The service's `record` is shared with the screen, so
 * brand and code act on the open record, while the others take the selected company by default.
 */
import { reactive } from "vue";
import type { OrgJson } from "#schema/org/org_pb.js";
import type { WhiteLabelStatusJson } from "#schema/org/white_label_pb.js";
import { $alert, $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork, useWorks, type Work } from "@/core/dialogs/useWork";
import { useAppStore } from "@/core/stores/app";
import type { OrgService } from "@/modules/identity/shared/OrgService";
import { openClientOrgAccess } from "@/modules/identity/resellers/supportEntry";
import { getErrorMessage } from "@/core/services/errors";
import { nameOf } from "./clients";

/** What the commands need of the register screen. */
interface ClientScreen {
  /** The company that a command is about. */
  selected: () => OrgJson | undefined;
  /** Shows fresh values in the list. */
  refreshRow: (org: OrgJson) => unknown;
  /** The company is another reseller's now. */
  drop: (id: string) => unknown;
}

const succeed = (title: string, message: string) => $showMessage({ title, message, type: "success" });
const failed = "Tente novamente.";

/** State of a dialog: what was typed, and whether it is being sent. */
const sentBy = <Typed extends object>(work: Work, typed: Typed) =>
  reactive({
    ...typed,
    // A getter asks the work anew at each read. A plain value copied here would stay as it was
    // when the dialog state was created.
    get saving() {
      return work.isBusy;
    },
  });

/**
 * Keyed by the reasons that entering a company can return. Success ("") and "empty" have no entry
 * on purpose, so they show no message.
 */
const refusals: Record<string, string> = {
  denied: "O usuário recusou o pedido de acesso.",
  expired: "O pedido expirou sem resposta. Fale com o cliente e peça de novo.",
  failed: "A empresa não abriu. Tente novamente.",
};

const BRAND = "Marca (White-Label)";
/**
 * Decisions that are not sent without a written reason.
 */
const needsNote: WhiteLabelStatusJson[] = ["WHITE_LABEL_STATUS_REJECTED", "WHITE_LABEL_STATUS_SUSPENDED"];

/** What a reseller, or the maker, does with a client company. */
export function useClientCommands(service: OrgService, screen: ClientScreen) {
  /** Reads a company again, and brings list and open record up to date. What was decided stands in any case. */
  async function refresh(id: string): Promise<void> {
    // Commands await this after their change is stored. An error let through here would reject the
    // whole command and make a stored change look failed, so it is only logged.
    try {
      const [fresh] = await service.crudListByIds([id]);
      // No row for the id means that the company is out of this user's reach, as after a transfer,
      // so it leaves the list.
      if (!fresh) return void (await screen.drop(id));
      // Another company may have been opened during the call; its record must not be overwritten.
      if (service.record.id === id) service.setRecord(fresh);
      await screen.refreshRow(fresh);
    } catch (error) {
      console.warn("Empresa não recarregada:", getErrorMessage(error));
    }
  }

  // --- Support

  async function accessAsSupport(org = screen.selected()): Promise<void> {
    if (!org?.id) return;
    // The promise stays pending while the user writes the request and waits for the client. A
    // thrown error becomes "failed" and so gets the same kind of message as a refusal.
    const { reason: refusal } = await openClientOrgAccess(
      { id: org.id, name: nameOf(org) },
      useAppStore().infoLogin.userId,
    ).catch(() => ({ reason: "failed" }));
    if (refusals[refusal]) void $alert({ title: "Acesso não autorizado", text: refusals[refusal], icon: "warning" });
  }

  // --- Brand of the open record

  const brandWork = useWork(BRAND, "notice");
  const brand = sentBy(brandWork, { note: "" });

  async function reviewBrand(status: WhiteLabelStatusJson): Promise<void> {
    // Id and brand are taken before any wait, so the decision and the reread concern the company
    // that was open at the click.
    const { id = "", revenda } = service.record;
    // Approving or rejecting judges the pending edition; any other decision, such as a suspension,
    // concerns the brand in force. The choice settles which history is read below.
    const isOfEdition = status === "WHITE_LABEL_STATUS_ACTIVE" || status === "WHITE_LABEL_STATUS_REJECTED";
    const seen = isOfEdition ? revenda?.whiteLabelPending : revenda?.whiteLabel;
    const note = brand.note.trim();
    if (needsNote.includes(status) && !note) {
      return $showMessage({ title: BRAND, message: "Informe o motivo ao rejeitar ou suspender.", type: "error" });
    }
    const send = async () => {
      // The time of the last history step tells the server which version was seen. It is undefined
      // when the brand has no history.
      await service.reviewWhiteLabel(id, status, note, seen?.history?.at(-1)?.at);
      brand.note = "";
      succeed(BRAND, "Decisão registrada.");
      await refresh(id);
    };
    await brandWork.run(send, { failed: "Não foi possível registrar a decisão." });
  }

  // --- Another reseller

  const transferWork = useWork("Não foi possível transferir", "warning");
  const transfer = sentBy(transferWork, { isOpen: false, org: {} as OrgJson, revendaId: "" });

  function openTransfer(org = screen.selected()) {
    // Assigning into the same reactive object keeps the `saving` getter and the dialog's binding,
    // and clears the reseller chosen last time.
    if (org) Object.assign(transfer, { isOpen: true, org, revendaId: "" });
  }

  async function confirmTransfer(): Promise<void> {
    const { id = "" } = transfer.org;
    const send = async () => {
      const message = await service.transfereRevenda(id, transfer.revendaId);
      // Reached only when the call succeeded; after a failure the dialog stays open with its
      // choice intact.
      transfer.isOpen = false;
      succeed("Transferir revenda", message);
      await refresh(id);
    };
    await transferWork.run(send, { failed });
  }

  // --- Block

  const blockWork = useWork("Não foi possível bloquear", "warning");
  // Unblocking has no dialog of its own, so its work is looked up by company id instead of being
  // one for all.
  const unblockWork = useWorks("Não foi possível desbloquear", "warning");
  const block = sentBy(blockWork, { isOpen: false, org: {} as OrgJson, reason: "" });

  function openBlock(org = screen.selected()) {
    if (org) Object.assign(block, { isOpen: true, org, reason: "" });
  }

  async function confirmBlock(): Promise<void> {
    const { id = "" } = block.org;
    const send = async () => {
      // The reason is trimmed; a text of blanks alone goes out as an empty string.
      await service.bloqueia(id, block.reason.trim());
      block.isOpen = false;
      succeed("Bloquear empresa", "Empresa bloqueada. Os acessos abertos caem na próxima ação.");
      await refresh(id);
    };
    await blockWork.run(send, { failed });
  }

  async function unblock(org = screen.selected()): Promise<void> {
    const id = org?.id;
    if (!id) return;
    const question = `Desbloquear ${nameOf(org) || "a empresa"}? Os usuários voltam a entrar.`;
    const options = {
      title: "Desbloquear empresa",
      type: "warning",
      confirmButtonText: "Desbloquear",
      cancelButtonText: "Voltar",
    } as const;
    // Nothing is sent until the user agrees. The id was read before the question, so a new
    // selection meanwhile doesn't change the target.
    if (!(await agrees($confirm(question, options)))) return;
    const send = async () => {
      await service.desbloqueia(id);
      succeed("Desbloquear empresa", "Empresa desbloqueada.");
      await refresh(id);
    };
    await unblockWork(id).run(send, { failed });
  }

  // --- Code of the open record

  const codeWork = useWork("Não foi possível alterar o código", "warning");
  const code = sentBy(codeWork, { value: "" });

  async function changeCode(): Promise<void> {
    // Held before the call, so the new code lands on the record it was asked for even if
    // `service.record` is replaced.
    const { record } = service;
    const send = async () => {
      const stored = await service.alteraCodigo(record.id ?? "", code.value.trim());
      // The server's answer, not the typed text, goes into both the field and the record.
      record.identification = code.value = stored;
      succeed("Código", `Código alterado para ${stored}`);
    };
    await codeWork.run(send, { failed });
  }

  return {
    accessAsSupport,
    brand,
    reviewBrand,
    transfer,
    openTransfer,
    confirmTransfer,
    block,
    openBlock,
    confirmBlock,
    unblock,
    code,
    changeCode,
  };
}
