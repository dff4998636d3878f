/*
 * Lists card sales and sends the requests that compare, settle, link and import them, and also
 * lists and renews webhooks. Outside the CRUD methods each method is a single call whose work
 * happens on the server. Days come in as plain dates and pass through `noon` before they are sent.
 * Where an answer lacks its record or list, callers get an empty one.
 */
import { VendaCartaoService as calls } from "#schema/vendacartao/venda_cartao_calls.js";
import type {
  AcertaRequestJson,
  AcertoJson,
  ConciliacaoResponseJson,
  ImportaRequestJson,
  ImportaResponseJson,
  VendaCartaoJson,
  VinculaRequestJson,
  WebhookJson,
} from "#schema/vendacartao/venda_cartao_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { OnceKey } from "@/core/services/once";
import { cardSaleFields } from "./shared/cardSales";

/**
 * Leaves out the request's own `data` field: callers give a plain `dia`, and `acerta` makes the
 * timestamp from it.
 */
export interface Settlement extends Pick<
  AcertaRequestJson,
  "usuarioCaixaId" | "usuarioCaixaNome" | "vendaIds" | "formas"
> {
  /** "2026-12-23" */
  dia: string;
}

/** A day as a timestamp at noon, which is the same day in every time zone of the country. */
const noon = (dia: string) => new Date(`${dia}T12:00:00`).toISOString();

/** Card sales that acquirers report, and their settlement with the tills. */
export class VendaCartaoService extends BaseCrudService<VendaCartaoJson> {
  constructor() {
    super({
      calls,
      entityKey: "vendaCartao",
      filterModule: "vendacartao",
      fields: cardSaleFields,
      findGridColumns: gridColumns(cardSaleFields, {
        dataHora: { width: 165 },
        situacao: { width: 115 },
        adquirenteNome: { width: "*", minWidth: 130 },
        tipoPagamento: { caption: "Tipo", width: 110 },
        bandeira: { width: 110 },
        parcelas: { width: 80 },
        nsu: { width: 90 },
        valorTaxa: { width: 85 },
        valorLiquido: { caption: "Líquido", width: 105 },
        valorBruto: { caption: "Bruto", width: 105 },
      }),
    });
  }

  override getModel(): VendaCartaoJson {
    // The time is taken at each call, so every new sale starts with its own moment, as one credit
    // instalment.
    return { dataHora: new Date().toISOString(), tipoPagamento: "CARTAO CREDITO", parcelas: 1, recebimentos: [] };
  }

  conciliacao(dia: string, adquirenteCnpj = ""): Promise<ConciliacaoResponseJson> {
    return this.call(calls.conciliacao, { data: noon(dia), adquirenteCnpj }, { timeout: 60_000 });
  }

  async acerta({ dia, ...request }: Settlement, once?: OnceKey): Promise<AcertoJson> {
    // `dia` is split off so that it isn't sent itself. "2026-12-23" goes out as noon of that day,
    // "2026-12-23T15:00:00.000Z" at three hours behind UTC. An answer without a settlement gives
    // `{}`, so check for an id before relying on it.
    return (await this.call(calls.acerta, { data: noon(dia), ...request }, { once, timeout: 60_000 })).acerto ?? {};
  }

  async desfazAcerto(id: string): Promise<AcertoJson> {
    return (await this.call(calls.desfazAcerto, { id }, { timeout: 60_000 })).acerto ?? {};
  }

  importa(request: ImportaRequestJson): Promise<ImportaResponseJson> {
    // Has twice the time limit of the settlement calls.
    return this.call(calls.importa, request, { timeout: 120_000 });
  }

  async webhooks(): Promise<WebhookJson[]> {
    return (await this.call(calls.webhooks, {})).webhooks ?? [];
  }

  async renovaWebhook(url: string): Promise<WebhookJson[]> {
    // Answers with a list in the same shape as `webhooks`, empty when the server sends none.
    return (await this.call(calls.renovaWebhook, { url })).webhooks ?? [];
  }

  async vincula(request: VinculaRequestJson): Promise<VendaCartaoJson> {
    // An empty object stands for a sale missing from the answer, so its fields may all be
    // undefined.
    return (await this.call(calls.vincula, request)).vendaCartao ?? {};
  }
}
