/*
 * Asks whether to end the open case of a blocked contact and, on a yes, closes it through
 * ChatService, reading the contact again through VisitorService until no open case is left.
 */
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useAppStore } from "@/core/stores/app";
import { ChatService } from "./ChatService";
import { VisitorService } from "./VisitorService";

/** Offers to close the open conversation of a blocked contact, whose messages do not arrive any more. */
export async function offerToClose(blocked: VisitorJson | undefined, said = ""): Promise<boolean> {
  if (!blocked?.openCaseId || !useAppStore().hasPermission("atendimento.conversa.altera")) return false;
  const question = `${said} O atendimento #${blocked.openCaseNumber} dele ainda está aberto. Encerrar também?`.trim();
  // A refusal gives true as well: false only means that nothing was asked, for want of an open
  // case or of the permission.
  if (!(await agrees($confirm(question, "Bloquear contato")))) return true;
  const [chat, visitors] = [new ChatService(), new VisitorService()];
  for (let open: VisitorJson | undefined = blocked; open?.openCaseId; open = await visitors.crudGet(blocked.id!))
    await chat.close(open.openCaseId, { closeReason: "Contato bloqueado" });
  return true;
}
