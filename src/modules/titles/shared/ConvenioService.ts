/*
 * Lists and edits the agreements of customers who buy on credit, on top of the general CRUD base,
 * and adds invoicing, statements and a lookup by customer. One map of fields supplies the captions
 * for both the base service and the grid. The added methods return what the server answers and
 * leave the service's current record alone.
 */
import { ConvenioService as calls } from "#schema/convenio/convenio_calls.js";
import type { ConvenioJson, ExtratoRequestJson, FaturaResponseJson } from "#schema/convenio/convenio_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { type Fields, OF } from "@/core/fields/fields";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { OnceKey } from "@/core/services/once";
import { fraseFatura, MONTHLY } from "./agreements";

/**
 * `satisfies` checks the entries against `ConvenioJson` but keeps their exact keys for code that
 * uses the map.
 */
export const agreementFields = {
  [OF]: "convenio.Convenio",
  pessoaNome: { caption: "Cliente" },
  ativo: { caption: "Ativo", type: "boolean" },
  fechamento: { caption: "Fechamento" },
  formaPagamentoNome: { caption: "Forma de pagamento" },
  diaFechamento: { caption: "Dia do fechamento" },
  prazoVencimentoDias: { caption: "Vence quantos dias depois" },
  bloqueiaAtrasoDias: { caption: "Bloqueia com atraso acima de (dias)" },
  mensagemPdv: { caption: "Mensagem para o caixa" },
  viasComprovante: { caption: "Vias do comprovante" },
  limiteLitrosAbastecimento: { caption: "Litros por abastecimento" },
  limiteValorAbastecimento: { caption: "Valor por abastecimento" },
  limiteLitrosDia: { caption: "Litros por dia" },
  limiteLitrosMes: { caption: "Litros por mês" },
  limiteValorFatura: { caption: "Valor por fatura" },
  envioConsumo: { caption: "Quando enviar o consumo" },
  obs: { caption: "Observações" },
} satisfies Fields<ConvenioJson>;

/** Fleet customers who fill up on credit and pay by invoice. */
export class ConvenioService extends BaseCrudService<ConvenioJson> {
  constructor() {
    super({
      calls,
      entityKey: "convenio",
      fields: agreementFields,
      findGridColumns: gridColumns(agreementFields, {
        pessoaNome: { width: "*", minWidth: 200 },
        fechamento: {
          caption: "Fatura",
          width: 420,
          allowSorting: false,
          calculateCellValue: (row) => fraseFatura(row),
        },
        formaPagamentoNome: { width: 180 },
        ativo: { width: 80 },
      }),
    });
  }

  /**
   * A new agreement closes monthly on day 1 and falls due ten days later: closed on 1 March, due
   * on 11 March.
   */
  override getModel(): ConvenioJson {
    return {
      pessoaId: "",
      pessoaNome: "",
      ativo: true,
      fechamento: MONTHLY,
      diaFechamento: 1,
      prazoVencimentoDias: 10,
      viasComprovante: 1,
    };
  }

  /** Invoices the agreement's open titles now. */
  async fatura(id: string, once?: OnceKey): Promise<FaturaResponseJson> {
    return await this.call(calls.fatura, { id }, { once });
  }

  /**
   * Gives the statement's data, or an empty string if the answer has no response.
   */
  async extrato(request: ExtratoRequestJson): Promise<string> {
    return (await this.call(calls.extrato, request)).response?.data ?? "";
  }

  /** The agreement of a customer, also an inactive one, or nothing. */
  async doCliente(personId: string): Promise<ConvenioJson | undefined> {
    // Without a customer there is nothing to look up, so no request is made.
    if (!personId) return undefined;
    const { convenioList = [] } = await this.call(calls.list, {
      filter: { conditions: [{ fieldName: "pessoaId", value: personId }], limit: 1 },
    });
    // At most one was asked for; an empty list gives undefined.
    return convenioList[0];
  }
}
