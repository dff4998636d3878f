/*
 * Describes discount rules and coupons for the form and the list, and saves them through the
 * generic CRUD service. DescontoService holds the rule, and a child DescontoItemService edits its
 * list itens, which travels with the rule. On the way in, setModel fills what an answer left out
 * so that the form has something to bind to; on the way out, prepareRecord removes the coupon from
 * rules that do not use one. Two small functions turn a rule into the text of the grid's discount
 * and usage columns.
 */
import { DescontoService as calls } from "#schema/desconto/desconto_calls.js";
import type { DescontoItemJson, DescontoJson } from "#schema/desconto/desconto_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { type Fields, OF } from "@/core/fields/fields";
import { statusBadgeHtml } from "@/core/format/html";
import { formataDinheiro } from "@/core/format/numbers";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { type AnyRecord, BaseService, type ServiceOptions } from "@/core/services/BaseService";

export const itemKinds = [
  { value: "TIPO_ITEM_PRODUTO", text: "Produto" },
  { value: "TIPO_ITEM_SERVICO", text: "Serviço" },
];

/**
 * Text for the discount column. The first that is set wins: percentage, then amount, then items.
 * New rules start with 0 in both, and 0 falls through to the next check.
 */
const giftOf = ({ descontoPercentual, descontoValor, itens = [] }: DescontoJson): string => {
  // Brazilian notation with at most two decimals: 12.5 reads "12,5%".
  if (descontoPercentual) return `${Number(descontoPercentual).toLocaleString("pt-BR", { maximumFractionDigits: 2 })}%`;
  if (descontoValor) return formataDinheiro(descontoValor);
  // One item with its own percentage, amount or paid quantity is enough; without any, the cell
  // stays empty.
  return itens.some((item) => item.descontoPercentual || item.discountValue || item.pagas) ? "por item" : "";
};

/**
 * With 3 uses and a limit of 10 this reads "3 de 10". A limit of 0 means none is shown, so the
 * text is just "3", and a rule without a coupon code gives an empty cell.
 */
const usesOf = ({ coupon }: DescontoJson): string =>
  coupon?.code ? `${coupon.usageCount ?? 0}${coupon.usageLimit ? ` de ${coupon.usageLimit}` : ""}` : "";

export const discountFields = {
  [OF]: "desconto.Desconto",
  nome: { caption: "Nome" },
  situacaoCaption: { caption: "Situação" },
  tipo: {
    caption: "Aplicação",
    options: [
      { value: "TIPO_DESCONTO_AUTOMATICO", label: "Automática" },
      { value: "TIPO_DESCONTO_CUPOM", label: "Cupom" },
    ],
  },
  "coupon.code": { caption: "Cupom" },
  descontoPercentual: { caption: "Desconto (%)", type: "number" },
  descontoValor: { caption: "Desconto (R$)", type: "currency" },
  valorVendaMaiorQue: { caption: "Venda a partir de", type: "currency" },
  validadeAPartir: { caption: "Vale a partir de", type: "date" },
  validadeAte: { caption: "Vale até", type: "date" },
  prioridade: { caption: "Prioridade", type: "number" },
  cumulativo: { caption: "Soma a outros descontos", type: "boolean" },
} satisfies Fields<DescontoJson>;

/** Items, categories and exceptions of a rule; they are saved with it. */
export class DescontoItemService extends BaseService<DescontoItemJson> {
  constructor(options: ServiceOptions) {
    super(options);
    this.findGridColumns = [
      {
        name: "excecao",
        caption: "Regra",
        width: 90,
        calculateCellValue: ({ excecao }: AnyRecord) => (excecao ? "Exceto" : "Inclui"),
      },
      {
        name: "tipoItem",
        caption: "Tipo Item",
        width: 100,
        // An entry counts as a category only when it has no item id; with both, the kind of the
        // item is shown. A kind missing from itemKinds gives an empty text.
        calculateCellValue: ({ tipoItem, itemId, categoriaId }: AnyRecord) =>
          !itemId && categoriaId ? "Categoria" : (itemKinds.find(({ value }) => value === tipoItem)?.text ?? ""),
      },
      { name: "itemNome", caption: "Item", width: "*", minWidth: 130 },
      { name: "categoriaNome", caption: "Categoria", width: 125 },
      { name: "quantidadeMaiorQue", caption: "Quantidade A partir de", type: "number", width: 190 },
      { name: "descontoPercentual", caption: "Desconto/Promoção", type: "number", width: 165 },
    ];
  }

  /**
   * Null marks what has not been chosen yet. The generated type does not admit these nulls, hence
   * the cast through unknown. A new entry includes its item or category until excecao is set.
   */
  override getModel(): DescontoItemJson {
    const empty = {
      id: null,
      tipoItem: null,
      itemId: null,
      itemNome: null,
      categoriaId: null,
      categoriaNome: null,
      quantidadeMaiorQue: null,
      descontoPercentual: null,
      discountValue: null,
      pagas: null,
    };
    return { ...empty, excecao: false } as unknown as DescontoItemJson;
  }
}

/** Rules by which sales earn a discount, and coupons. */
export class DescontoService extends BaseCrudService<DescontoJson> {
  readonly itensSchema: DescontoItemService;

  constructor() {
    // The shared columns take captions and types from discountFields. The two written out by hand
    // show computed text, and sorting is switched off for them because the cell is put together
    // here from several fields.
    super({
      calls,
      entityKey: "desconto",
      filterModule: "desconto",
      fields: discountFields,
      findGridColumns: [
        ...gridColumns(discountFields, {
          nome: { width: "*", minWidth: 200, openRecordLink: true },
          situacaoCaption: { width: 100 },
        }),
        {
          name: "descontoPercentual",
          caption: "Desconto",
          width: 100,
          alignment: "right",
          allowSorting: false,
          calculateCellValue: (row) => giftOf(row),
        },
        ...gridColumns(discountFields, { "coupon.code": { width: 130 } }),
        {
          name: "coupon.usageCount",
          caption: "Usos",
          width: 90,
          allowSorting: false,
          calculateCellValue: (row) => usesOf(row),
        },
        ...gridColumns(discountFields, { validadeAte: { width: 110 }, prioridade: { width: 100 } }),
      ],
      findFilters: [{ name: "main", label: "Buscar pelo nome ou cupom", type: "textbox" }],
    });
    // The child works on the field itens of this service's record. It is created before setRecord,
    // so it already exists when the first record is set.
    this.itensSchema = new DescontoItemService({ parent: this, parentField: "itens" });
    this.setRecord();
  }

  override getModel(): DescontoJson {
    return {
      nome: "",
      tipo: "TIPO_DESCONTO_AUTOMATICO",
      situacao: "SITUACAO_DESCONTO_ATIVO",
      tipoGrupo: "TIPO_GRUPO_NENHUM",
      grupoId: "",
      grupoNome: "",
      diaSemanaSegunda: false,
      diaSemanaTerca: false,
      diaSemanaQuarta: false,
      diaSemanaQuinta: false,
      diaSemanaSexta: false,
      diaSemanaSabado: false,
      diaSemanaDomingo: false,
      todosOsItens: true,
      itens: [],
      valorVendaMaiorQue: 0,
      descontoPercentual: 0,
      descontoValor: 0,
      cumulativo: false,
      prioridade: 0,
      descontoMaximoValor: 0,
      canais: [],
      tabelasPreco: [],
      somentePrimeiraCompra: false,
      horaInicio: "",
      horaFim: "",
      coupon: { code: "", usageLimit: 0, usageLimitPerCustomer: 0, releaseOnCancel: true },
    };
  }

  /**
   * Changes the record in place and touches only what is null or undefined; a filled list or
   * coupon stays the same object.
   */
  override setModel(record: DescontoJson): void {
    for (const list of ["itens", "canais", "tabelasPreco"] as const) record[list] ??= [];
    // The same defaults stand in getModel, so a change to one must be made in the other, or new
    // and loaded rules would start differently.
    record.coupon ??= { code: "", usageLimit: 0, usageLimitPerCustomer: 0, releaseOnCancel: true };
  }

  /** A rule that applies by itself has no coupon; the form keeps what was typed, in case the kind goes back. */
  override prepareRecord({ coupon, ...record }: DescontoJson): AnyRecord {
    // The coupon is left out of a copy, not deleted from the record. If a rule goes from coupon to
    // automatic, it is sent without the coupon while the typed code remains in the form.
    return record.tipo === "TIPO_DESCONTO_CUPOM" ? { ...record, coupon } : record;
  }

  /**
   * Colours by the caption and not by a status code, so rewording "Ativa" or "Programada" would
   * silently turn the badge into the default one. Other columns and empty captions answer
   * undefined.
   */
  styleCell(field: string, { situacaoCaption }: DescontoJson): string | undefined {
    if (field !== "situacaoCaption" || !situacaoCaption) return undefined;
    return statusBadgeHtml(
      situacaoCaption,
      situacaoCaption === "Ativa" ? "success" : situacaoCaption === "Programada" ? "info" : "default",
    );
  }
}
