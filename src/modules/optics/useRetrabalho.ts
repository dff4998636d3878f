/** Glasses that are made again: what went wrong, where they go back to, and who pays. */
import { reactive, toRef } from "vue";
import type { OticaOcorrenciaJson } from "#schema/pedido/optics_pb.js";
import { useWork } from "@/core/dialogs/useWork";
import { cloneDeep } from "@/core/services/records";
import { useAppStore } from "@/core/stores/app";
import { changedParts, withParts } from "@/modules/orders/shared/parts";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { pedidoDeCobranca } from "./charge";
import { aplicaRetrabalho, etapaRetrabalho } from "./rework";
import type { AndamentoHost } from "./useAndamento";
import { done, none, useEtapaOtica } from "./useEtapaOtica";

/**
 * The answers of the rework dialog. The ocorrencia needs its id when cobrarCliente is set, because
 * the charge finds it again by that id.
 */
export interface Retrabalho {
  ocorrencia: OticaOcorrenciaJson;
  avisarCliente: boolean;
  cobrarCliente: boolean;
}

export function useRetrabalho({ service, save, reload, avisar }: Omit<AndamentoHost, "command">) {
  const { order, etapa, gravado, vaiPara } = useEtapaOtica({ service, save });
  const work = useWork("Retrabalho", "notice");
  const retrabalho = reactive({ aberto: false, parId: "", descricao: "", salvando: toRef(work, "isBusy") });

  // An empty parId falls back to the first pair, or to "" when the order has none.
  function abreRetrabalho(parId = "", descricao = "") {
    Object.assign(retrabalho, { aberto: true, parId: parId || (order.value.otica?.pares?.[0]?.id ?? ""), descricao });
  }

  /** Tells the number of the order by which the customer pays; nothing when there is none. */
  async function cobraRetrabalho(ocorrenciaId: string): Promise<string> {
    let numero: PedidoService["record"]["numero"];
    // Has a run of its own, so a charge that fails is told under its own title and does not turn
    // the rework, already stored, into a failure.
    const isMade = await useWork("Pedido de cobrança não criado", "notice").run(
      async () => void ({ numero } = await pedidoDeCobranca(order.value, ocorrenciaId)),
    );
    if (!isMade) return "";
    const own = order.value.otica?.ocorrencias?.find(({ id }) => id === ocorrenciaId);
    // "Lente riscada" becomes two lines, the second "Cobrança no pedido Nº 120."; an empty
    // description leaves only the second.
    if (own) own.descricao = [own.descricao, `Cobrança no pedido Nº ${numero}.`].filter(Boolean).join("\n");
    const isNoted = Boolean(own) && (await gravado());
    return ` Pedido de cobrança Nº ${numero} criado.${isNoted ? "" : " O número ainda não está anotado no retrabalho: salve o pedido de novo."}`;
  }

  /** Notes it in the document, and stores it. Where that fails, the document is as before. */
  async function registra(ocorrencia: OticaOcorrenciaJson): Promise<boolean> {
    // Absent dates default to null, so that putting them back clears whatever the rework wrote
    // there.
    const { previsaoEntrega = none, dataHoraEntrega = none } = order.value;
    // A deep copy, taken before aplicaRetrabalho changes the record in place; without it there
    // would be nothing to compare with or return to.
    const before = cloneDeep(order.value.otica);
    aplicaRetrabalho(order.value, {
      ...ocorrencia,
      abertaEm: new Date().toISOString(),
      abertaPor: useAppStore().infoLogin.name || "",
    });
    // Must be worked out before the save, while the only differences from the copy are those of
    // the rework.
    const changes = changedParts(before, order.value.otica);
    if (await gravado()) return true;
    // Only what the rework has changed goes back: a colleague's work may have arrived meanwhile.
    const otica = cloneDeep(withParts(order.value.otica, before, changes, () => undefined));
    Object.assign(order.value, { otica, previsaoEntrega, dataHoraEntrega });
    return false;
  }

  const gravaRetrabalho = ({ ocorrencia, avisarCliente, cobrarCliente }: Retrabalho) =>
    work.run(async () => {
      // Chosen from the pair as it stands before registra changes the record.
      const target = etapaRetrabalho(order.value.otica?.pares?.find(({ id }) => id === ocorrencia.parId));
      if (!(await registra(ocorrencia))) return;
      retrabalho.aberto = false;
      // An order already at the target needs no stage change. The charge comes after this, so a
      // stage change that fails creates no charge order.
      if (etapa.value !== target) await vaiPara(target);
      const charge = cobrarCliente ? await cobraRetrabalho(ocorrencia.id!) : "";
      // The charge text brings its own leading space, or is empty when nothing was charged.
      done(`Retrabalho registrado.${charge}`);
      if (avisarCliente) avisar("vendas.pedido.novo_prazo");
      void reload();
    });

  return { retrabalho, abreRetrabalho, gravaRetrabalho };
}
