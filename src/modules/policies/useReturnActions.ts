/** What the screen of returns does with the open one, beyond typing. */
import { ref, toRaw } from "vue";
import type {
  DevolucaoJson,
  DevolucaoProdutoJson,
  ItemPedidoJson,
  ItensPedidoResponseJson,
} from "#schema/devolucao/devolucao_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { fromCents, lineTotal } from "@/core/money/money";
import { during } from "@/core/services/waitText";
import { useAlertStore } from "@/core/stores/alert";
import { cleanKey } from "@/modules/nfe/shared/accessKey";
import { NfeService } from "@/modules/nfe/shared/NfeService";
import { noteKinds, type OwnNote, ownNotes } from "@/modules/nfe/shared/noteKinds";
import type { DevolucaoService } from "./DevolucaoService";

interface ChosenOrder {
  id?: string;
  numero?: number | string;
}

/** What of the sale can still come back, at what was paid for it. */
const returnable = ({ itens = [] }: ItensPedidoResponseJson) =>
  itens.filter(({ quantidadeDisponivel }) => Number(quantidadeDisponivel) > 0);

const lineOf = (
  { vendaItemId, produtoId, variationProductId, produtoNome, codigo, un, ...sold }: ItemPedidoJson,
  index: number,
): DevolucaoProdutoJson => ({
  id: String(index + 1),
  vendaItemId,
  produtoId,
  variationProductId,
  produtoNome,
  codigo,
  un,
  quantidade: Number(sold.quantidadeDisponivel),
  valorUnitario: Number(sold.valorUnitario),
  total: fromCents(lineTotal(sold.valorUnitario, sold.quantidadeDisponivel)),
});

export function useReturnActions(service: DevolucaoService, save: () => Promise<unknown>) {
  const lookup = ref({ id: "", numero: "" });
  const reading = useLoad("Importar Pedido");
  const saving = useWork("Importar Pedido");
  const searching = useWork("NF de origem");
  const originNote = ref<{ id: string; component: string; title: string }>();

  const warn = (title: string, message: string) => useAlertStore().show({ title, type: "warning", message });

  /** The open return becomes one of this sale. */
  function fillFrom(order: ChosenOrder, answer: ItensPedidoResponseJson) {
    const open: DevolucaoJson = service.record;
    open.vendaId = order.id;
    open.vendaNumero = answer.vendaNumero || String(order.numero ?? "");
    open.chaveNfeOrigem = answer.chaveNfeOrigem || open.chaveNfeOrigem;
    if (answer.pessoa?.id) open.pessoa = { ...open.pessoa, ...answer.pessoa };
    open.produtos = returnable(answer).map((item, index) => ({
      ...service.produtosSchema.getModel(),
      ...lineOf(item, index),
    }));
    service.selectChildrenData();
  }

  async function importaPedido(order: ChosenOrder | null): Promise<void> {
    const { id = "", numero = "" } = order ?? {};
    lookup.value = { id, numero: id && String(numero) };
    if (!order || !id) return reading.drop();
    const record = service.record;
    // The items belong to the return for which they were asked.
    const isStillOpen = () =>
      toRaw(service.record) === toRaw(record) || Boolean(record.id && record.id === service.record.id);
    const failed = "Falha ao importar os itens do pedido.";
    let isFilled = false;
    await during(service, "Importando itens do pedido...", async () => {
      await reading.run(
        () => service.itensPedido(id),
        (answer) => {
          if (!isStillOpen()) return;
          isFilled = returnable(answer).length > 0;
          if (isFilled) fillFrom(order, answer);
          else void warn("Importar Pedido", "Todos os itens deste pedido já foram devolvidos.");
        },
        { failed },
      );
      const { produtos = [], vendaNumero } = service.record;
      const done = `${produtos.length} item(ns) importado(s) do pedido Nº ${vendaNumero}.`;
      if (isFilled) await saving.run(save, { done, failed });
    });
  }

  /** Opens the note with which the goods were sold. */
  async function abreNotaOrigem(): Promise<void> {
    const key = cleanKey(service.record.chaveNfeOrigem);
    if (key.length !== 44) {
      void warn("NF de origem", "Informe uma chave de acesso válida com 44 dígitos.");
      return;
    }
    await searching.run(async () => {
      const isOfModel = (kind: OwnNote) => noteKinds[kind].model === key.slice(20, 22);
      const kinds = ownNotes.toSorted((a, b) => Number(isOfModel(b)) - Number(isOfModel(a)));
      for (const kind of kinds) {
        const [note] = await new NfeService(kind).listByChaves(kind, [key]);
        if (!note?.id) continue;
        const { screen: component, nome } = noteKinds[kind];
        originNote.value = { id: note.id, component, title: `${nome} de origem` };
        return;
      }
      void warn("NF de origem", "Nota não encontrada no sistema para esta chave de acesso.");
    });
  }

  return { lookup, searching, originNote, importaPedido, abreNotaOrigem };
}
