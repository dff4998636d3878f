/*
 * Lists equipment lent to customers and sends the steps in the life of a loan: return, loss,
 * damage, replacement, reactivation, fiscal note and printing. The steps that change a loan or
 * issue a note pass a `once` key made from a word for the step and the record's id, all taken from
 * one `OnceKeys` per service. `reativar` clears the keys of the endings, so that the loan can be
 * ended anew.
 */
import type { CustodiaJson, CustodiaStatusJson } from "#schema/custodia/custodia_pb.js";
import { CustodiaService as calls } from "#schema/custodia/custodia_calls.js";
import { statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { OnceKeys } from "@/core/services/once";
import { situacaoCustodia } from "./vocabulary";

export { situacaoCustodia };
/**
 * A missing status counts as active. One that `situacaoCustodia` does not know is shown by its raw
 * name in the default tone, instead of failing.
 */
export const custodiaBadge = (status: CustodiaStatusJson = "CUSTODIA_STATUS_ATIVA"): string => {
  const { text, kind } = situacaoCustodia[status] ?? { text: status, kind: "default" as const };
  return statusBadgeHtml(text, kind);
};

export class CustodiaService extends BaseCrudService<CustodiaJson> {
  private readonly keys = new OnceKeys();

  constructor() {
    // The status filter takes its options from `situacaoCustodia`, with "Todas" and an empty value
    // in front. A status added there appears in the filter and in the badges without a change
    // here.
    super({
      calls,
      entityKey: "custodia",
      filterModule: "custodia",
      findGridColumns: [
        { name: "status", caption: "Situação", width: 130 },
        { name: "numero", caption: "Número", width: 80, alignment: "right" },
        { name: "produtoNome", caption: "Equipamento", width: "*", minWidth: 170, onCard: "title" },
        { name: "serialNumber", caption: "Série", width: 130 },
        { name: "quantidade", caption: "Qtd.", type: "number", width: 70 },
        { name: "clienteNome", caption: "Cliente", width: 200, onCard: true },
        { name: "contratoNumeroExterno", caption: "Contrato", width: 110 },
        { name: "entregueEm", caption: "Desde", type: "date", width: 105 },
        { name: "valorReposicao", caption: "Reposição", type: "currency", width: 110 },
      ],
      findFilters: [
        { name: "main", label: "Equipamento, série, cliente ou contrato", type: "textbox", width: 360 },
        {
          name: "status",
          label: "Situação",
          type: "combobox",
          pin: true,
          options: [
            { text: "Todas", value: "" },
            ...Object.entries(situacaoCustodia).map(([value, { text }]) => ({ value, text })),
          ],
        },
      ],
    });
    this.setRecord();
  }

  /**
   * Gives HTML for the status column and undefined for the others. It takes the status from the
   * row, not from the cell's value.
   */
  styleCell = (field: string, { status }: CustodiaJson): string | undefined =>
    field === "status" ? custodiaBadge(status) : undefined;

  override getModel(): CustodiaJson {
    // No status is set; `custodiaBadge` would show such a record as active.
    return { quantidade: 1, valorReposicao: 0 };
  }

  /** `quantidade`: how many of the pieces in the record; without it, all. */
  devolver(id: string, obs: string, condicaoDevolucao: string, quantidade = 0) {
    return this.call(calls.devolver, { id, obs, condicaoDevolucao, quantidade }, { once: this.keys.of("back", id) });
  }

  /**
   * A `quantidade` of 0 goes out as it is, with the meaning it has in `devolver`. The amount
   * charged is sent even where `gerarContasReceber` is false.
   */
  marcarPerdido(
    id: string,
    motivo: string,
    gerarContasReceber: boolean,
    valorCobradoReposicao: number,
    quantidade = 0,
  ) {
    return this.call(
      calls.marcarPerdido,
      { id, motivo, gerarContasReceber, valorCobradoReposicao, quantidade },
      { once: this.keys.of("lost", id) },
    );
  }

  /**
   * Takes the same arguments as `marcarPerdido`, but has its own call and its own key word, so
   * loss and damage of one record do not share a key.
   */
  marcarDanificado(
    id: string,
    motivo: string,
    gerarContasReceber: boolean,
    valorCobradoReposicao: number,
    quantidade = 0,
  ) {
    return this.call(
      calls.marcarDanificado,
      { id, motivo, gerarContasReceber, valorCobradoReposicao, quantidade },
      { once: this.keys.of("broken", id) },
    );
  }

  /**
   * Takes no quantity, unlike the endings above: the replacement is named by one `serialId`.
   */
  substituir(id: string, serialId: string, motivo: string, danificado: boolean) {
    return this.call(
      calls.substituirEquipamento,
      { id, serialId, motivo, danificado },
      { once: this.keys.of("replace", id) },
    );
  }

  async reativar(id: string, motivo: string) {
    const answer = await this.call(calls.reativar, { id, motivo }, { once: this.keys.of("again", id) });
    // Reached after the server has answered; if the call fails, the keys stay. Without this step,
    // a second return of the same id would go out under the key of the first. The words have to
    // match those in `devolver`, `marcarPerdido` and `marcarDanificado`.
    for (const end of ["back", "lost", "broken"]) this.keys.forget(end, id);
    return answer;
  }

  emitirNota(id: string, isReturn: boolean) {
    // The flag picks the call: true for the note of a return, false for that of a loss. Both are
    // sent with `apenasGerar` set.
    return this.call(
      isReturn ? calls.emitirNfRetorno : calls.emitirNfPerda,
      { id, apenasGerar: true },
      { once: this.keys.of("note", id) },
    );
  }

  async imprimir(ids: string[]): Promise<{ modulo: string; data: string }> {
    // Printing changes no loan and passes no `once` key, but `skipDedup` instead. Missing parts of
    // the answer become empty strings, so callers get two strings in either case.
    const { modulo = "", data = "" } = await this.call(calls.imprimirCustodia, { ids }, { skipDedup: true });
    return { modulo, data };
  }
}
