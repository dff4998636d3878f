import { SngpcMovimentoService as movementCalls, SngpcService as calls } from "#schema/sngpc/sngpc_calls.js";
import type { ArquivoResponseJson, SngpcEnvioJson, SngpcMovimentoJson } from "#schema/sngpc/sngpc_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { type Fields, OF } from "@/core/fields/fields";
import { dayText, today } from "@/core/money/days";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { BaseService } from "@/core/services/BaseService";
import { movementKinds, rotuloStatus } from "./shared/farmaciaOpcoes";

/** A transmission waits for the authority. */
const LONG = 60_000;

export class SngpcService extends BaseService<SngpcEnvioJson> {
  async lista(): Promise<SngpcEnvioJson[]> {
    return (await this.call(calls.listEnvios, { filter: { limit: 200 } })).envioList ?? [];
  }

  async gerar(dataInicio: string, dataFim: string): Promise<SngpcEnvioJson> {
    return (await this.call(calls.gera, { dataInicio, dataFim }, { timeout: LONG })).envio ?? {};
  }

  async gerarInventario(data: string): Promise<SngpcEnvioJson> {
    return (await this.call(calls.geraInventario, { data }, { timeout: LONG })).envio ?? {};
  }

  async transmitir(id: string): Promise<SngpcEnvioJson> {
    return (await this.call(calls.transmite, { id }, { timeout: LONG })).envio ?? {};
  }

  async consultar(id: string): Promise<SngpcEnvioJson> {
    return (await this.call(calls.consulta, { id }, { timeout: LONG })).envio ?? {};
  }

  baixar(id: string): Promise<ArquivoResponseJson> {
    return this.call(calls.arquivo, { id });
  }

  /** The sending with its XML. In place of the base's second name for GET, which nobody asks of this service. */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any -- the base answers something else under this name
  override async get(id: string): Promise<any> {
    return (await this.call(calls.getEnvio, { id })).envio ?? {};
  }

  periodo({ dataInicio = "", dataFim = "" }: SngpcEnvioJson): string {
    return dataFim && dataFim !== dataInicio ? `${dayText(dataInicio)} a ${dayText(dataFim)}` : dayText(dataInicio);
  }

  rotuloStatus(status?: string): string {
    return rotuloStatus(status);
  }
}

export const movementFields = {
  [OF]: "sngpc.SngpcMovimento",
  data: { caption: "Data", show: dayText },
  tipo: { caption: "Tipo", options: movementKinds.map(({ value, text }) => ({ value, label: text })) },
  produtoNome: { caption: "Medicamento" },
  lote: { caption: "Lote" },
  quantidade: { caption: "Quantidade", type: "number" },
  registroMs: { caption: "Registro no MS" },
  numeroNota: { caption: "Número da nota" },
  cnpjOrigem: { caption: "CNPJ de origem" },
  cnpjDestino: { caption: "CNPJ de destino" },
  motivo: { caption: "Motivo" },
} satisfies Fields<SngpcMovimentoJson>;

export class SngpcMovimentoService extends BaseCrudService<SngpcMovimentoJson> {
  constructor() {
    super({
      calls: movementCalls,
      entityKey: "movimento",
      filterModule: "sngpcmovimento",
      fields: movementFields,
      findGridColumns: [
        ...gridColumns(movementFields, {
          data: { width: 110 },
          tipo: { width: 220 },
          produtoNome: { width: "*", minWidth: 200 },
          lote: { width: 120 },
          quantidade: { width: 110 },
        }),
        {
          name: "envioId",
          caption: "Enviado",
          width: 100,
          calculateCellValue: ({ envioId }) => (envioId ? "Sim" : "Não"),
        },
      ],
      findFilters: [{ name: "main", label: "Buscar por medicamento ou lote", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): SngpcMovimentoJson {
    return { tipo: "PERDA", data: today(), quantidade: 1, unidade: 1 };
  }
}
