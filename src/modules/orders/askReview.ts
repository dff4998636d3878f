import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
import { countText } from "@/core/format/numbers";
import type { PedidoService } from "./shared/PedidoService";

/** The buyer is asked by e-mail what he thinks of the items that he bought in the online store. */
export async function pedirAvaliacao(
  service: PedidoService,
  stored: <R>(step: () => Promise<R>) => Promise<R>,
): Promise<void> {
  const { nome, email = "" } = service.record.pessoa ?? {};
  const question = `Pedir a ${nome || "este cliente"}, por e-mail (${email}), uma avaliação do que comprou?`;
  const options = { confirmButtonText: "Enviar", cancelButtonText: "Cancelar", type: "info" as const };
  if (!(await agrees($confirm(question, "Pedir avaliação", options)))) return;
  await useWork("Avaliação não pedida").run(async () => {
    const { sentCount = 0 } = await service.pedeAvaliacao();
    $showMessage({
      title: "Avaliação pedida",
      type: "success",
      message: `${countText(sentCount, "e-mail enviado", "e-mails enviados")} para ${email}.`,
    });
    // What was sent is sent, also when the history cannot be read again.
    await stored(() => service.atualizaEtapaEHistorico()).catch(() => undefined);
  });
}
