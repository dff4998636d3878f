/*
 * Keeps the open tax guide in step with the server: it is stored, issued, asked about and printed
 * by its id. Since emitir sends no more than that id, changes must be saved before it is called.
 * Answers that hold a guide pass through take, which makes that guide the open record, while
 * configUf and geraDeNfe leave the record alone. getModel and setModel both ensure an item with a
 * value line, so the form has something to bind to.
 */
import { GnreService as calls } from "#schema/gnre/gnre_calls.js";
import type {
  ConfigUfJson,
  ConsultaReciboResponseJson,
  EmitirResponseJson,
  GeraDeNfeResponseJson,
  GnreJson,
  ItemJson,
} from "#schema/gnre/gnre_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, CallOptions } from "@/core/services/BaseService";
import { errorRecord, orAsItStands } from "@/core/services/errors";
import { guideFields, guideStates, TAX_VALUE } from "../shared/guideFields";

const LONG = 60_000;
const EACH: CallOptions = { skipDedup: true };

/**
 * A function and not a constant, so that each guide gets arrays and objects of its own and typing
 * in one cannot reach another.
 */
export const newItem = (): ItemJson => ({
  receita: "",
  documentoOrigem: { tipo: "10", numero: "" },
  valores: [{ tipo: TAX_VALUE, valor: 0 }],
  camposExtras: [],
  contribuinteDestinatario: {},
});

/** Guides for taxes of other states. */
export class GnreService extends BaseCrudService<GnreJson> {
  constructor() {
    super({
      calls,
      entityKey: "gnre",
      filterModule: "gnre",
      fields: guideFields,
      findGridColumns: gridColumns(guideFields, {
        situacao: { width: 124 },
        ufFavorecida: { width: 100 },
        valorTotal: { width: 100 },
        dataPagamento: { width: 104 },
        nfeNumero: { width: 70, alignment: "left" },
        "contribuinteEmitente.razaoSocial": { width: "*", minWidth: 150 },
        linhaDigitavel: { width: 396, minWidth: 390 },
      }),
    });
    this.setRecord();
  }

  override getModel(): GnreJson {
    return { ufFavorecida: "", contribuinteEmitente: {}, itens: [newItem()], informacoesComplementares: [] };
  }

  /**
   * Fills gaps in the given guide itself and leaves present values alone. An empty list counts as
   * a gap for items and values: itens [] becomes one new item.
   */
  override setModel(guide: GnreJson): void {
    guide.contribuinteEmitente ??= {};
    if (!guide.itens?.length) guide.itens = [newItem()];
    for (const item of guide.itens) {
      item.documentoOrigem ??= { tipo: "10", numero: "" };
      item.contribuinteDestinatario ??= {};
      item.camposExtras ??= [];
      if (!item.valores?.length) item.valores = [{ tipo: TAX_VALUE, valor: 0 }];
    }
  }

  /** An origin that names nothing is none. */
  override prepareRecord({ xmlEnvio: _1, xmlRetorno: _2, ...guide }: GnreJson): AnyRecord {
    // Builds new items instead of clearing the origin in place, so the open form keeps the group
    // that its fields are bound to.
    return {
      ...guide,
      itens: guide.itens?.map((item) => ({
        ...item,
        documentoOrigem: item.documentoOrigem?.numero ? item.documentoOrigem : undefined,
      })),
    };
  }

  /**
   * An answer without a guide leaves the open one untouched. The whole answer is returned, as
   * callers may need its other members.
   */
  private take<Answer extends { gnre?: GnreJson }>(answer: Answer): Answer {
    if (answer.gnre) this.setRecord(answer.gnre);
    return answer;
  }

  /** Sends the stored guide. What the portal said is in the guide, a rejection too. */
  async emitir(): Promise<EmitirResponseJson> {
    // Read once, so that issuing and asking for the receipt concern the same guide even if another
    // is opened meanwhile.
    const { id } = this.record;
    const answer: EmitirResponseJson = await orAsItStands(
      () => this.call(calls.emitir, { id }, { timeout: LONG, ...EACH }),
      () => this.call(calls.consultaRecibo, { id }, EACH),
    );
    // A guide still in the typed state shows that issuing has no result yet. The error comes
    // before take, so the open record stays as it was.
    if (!answer.gnre || answer.gnre.situacao === "SITUACAO_DIGITADA")
      throw errorRecord("O servidor não respondeu a tempo. Emita de novo para saber: a guia não é emitida duas vezes.");
    return this.take(answer);
  }

  async consultaRecibo(): Promise<ConsultaReciboResponseJson> {
    return this.take(await this.call(calls.consultaRecibo, { id: this.record.id }, { timeout: LONG, ...EACH }));
  }

  /**
   * Without a configuration the result is an empty object, which fillKnown and missingFields read
   * as a state with no extra fields.
   */
  async configUf(uf: string, atualiza = false): Promise<ConfigUfJson> {
    return (await this.call(calls.configUf, { uf, atualiza }, { timeout: LONG })).config ?? {};
  }

  geraDeNfe(nfeIds: string[]): Promise<GeraDeNfeResponseJson> {
    return this.call(calls.geraDeNfe, { nfeIds }, { timeout: LONG });
  }

  async imprimir(): Promise<string> {
    return (await this.call(calls.imprimir, { id: this.record.id }, EACH)).response?.data ?? "";
  }
}

/**
 * An absent or unknown state also reads "Digitada", the label of a guide that has not been issued.
 */
export const stateLabel = (situacao?: string): string =>
  guideStates.find(({ value }) => value === situacao)?.label ?? "Digitada";
