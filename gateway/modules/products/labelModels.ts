/** Label models that every company has from the start. */
import { EtiquetaSchema, type EtiquetaJson } from "#schema/etiqueta/etiqueta_pb.js";
import { type LabelField, writeTemplate } from "../../../src/modules/products/shared/labelTemplate.ts";
import type { Context } from "../../core/context.ts";

/**
 * Example rows, stored as text with each model. "Codigo" holds the barcode where there is one and
 * otherwise the product's code, as the third row shows. "Preco" is a number for the page models,
 * while "PrecoVenda" is finished text for the thermal layouts.
 */
const dadosTeste = JSON.stringify(
  [
    {
      Nome: "Café torrado e moído 500 g",
      Codigo: "7891000100103",
      CodigoBarra: "7891000100103",
      CodigoProduto: "1001",
      Preco: 32.9,
      PrecoVenda: "R$ 32,90",
      PrecoAvista: "R$ 32,90",
    },
    {
      Nome: "Mel silvestre 300 g",
      Codigo: "7891000055120",
      CodigoBarra: "7891000055120",
      CodigoProduto: "1002",
      Preco: 28.5,
      PrecoVenda: "R$ 28,50",
      PrecoAvista: "R$ 28,50",
    },
    {
      Nome: "Queijo Canastra kg",
      Codigo: "1003",
      CodigoBarra: "",
      CodigoProduto: "1003",
      Preco: 74.9,
      PrecoVenda: "R$ 74,90",
      PrecoAvista: "R$ 74,90",
    },
  ],
  null,
  2,
);

const name = (size: string): LabelField => ({ src: "Nome", tipo: "texto", align: "center", size, bold: true });
/**
 * Reads "Codigo" rather than "CodigoBarra", so that a product without a barcode, such as the third
 * example, still gets bars.
 */
const barcode: LabelField = { src: "Codigo", tipo: "barra", align: "center", size: "md", bold: false };
const price = (size: string): LabelField => ({ src: "Preco", tipo: "preco", align: "center", size, bold: true });

/**
 * Models for common printers. The number of columns is stored on the record and also written into
 * the template, so both come from the same argument.
 */
const page = (
  nome: string,
  descricao: string,
  fields: LabelField[],
  colunas: number,
  width: number,
  height: number,
): EtiquetaJson => ({
  nome,
  descricao,
  colunas,
  tipoImpressora: "comum",
  template: writeTemplate({ fields, colunas, width, height }),
});

/**
 * Models for thermal printers, whose template is JSON with positions instead of HTML. The price
 * starts halfway across and 6 above the bottom. At 60 × 30 and scale 1 the bars stand at 7 with
 * height 8 and the price at 30, 24. At 100 × 50 and scale 2 they stand at 14 with height 16 and
 * the price at 50, 44.
 */
const layout = (nome: string, descricao: string, largura: number, altura: number, scale: number): EtiquetaJson => ({
  nome,
  descricao,
  colunas: 1,
  tipoImpressora: "termica",
  template: JSON.stringify(
    {
      largura,
      altura,
      campos: [
        {
          tipo: "texto",
          src: "Nome",
          cfg: { horizontal: 2, vertical: 2, numeroFonte: 2, multiplicadorVertical: scale },
        },
        { tipo: "barra", src: "Codigo", cfg: { horizontal: 4, vertical: 7 * scale, alturaCodBarras: 8 * scale } },
        {
          tipo: "texto",
          src: "PrecoVenda",
          cfg: {
            horizontal: Math.round(largura / 2),
            vertical: altura - 6,
            numeroFonte: 3,
            multiplicadorVertical: scale,
          },
        },
      ],
    },
    null,
    2,
  ),
});

/** Adds the models, either with the examples, or when the company first lists its models, and brings older ones up to date. */
export function addLabelModels(context: Context): void {
  // Can be called at each listing: if the stored templates are current, nothing is written.
  const records = context.records(EtiquetaSchema);
  const known = records.list({ match: { registroPadrao: true } });
  const models = [
    page(
      "Preço e código, 3 colunas",
      "Rolo ou folha de 105 mm, três etiquetas lado a lado",
      [name("sm"), barcode, price("lg")],
      3,
      105,
      35,
    ),
    page("Gôndola", "Uma etiqueta larga para a prateleira", [name("lg"), price("xxl"), barcode], 1, 100, 45),
    layout("Etiquetadora 60 × 30 mm", "Rolo de uma coluna, impresso pelo Corvane", 60, 30, 1),
    layout("Etiquetadora 100 × 50 mm", "Etiqueta grande para caixas", 100, 50, 2),
  ];
  context.transaction(() => {
    for (const model of models) {
      // Models are matched by name, so a changed name here no longer finds the stored model. They
      // are created only while the company has no standard model at all. Later calls replace just
      // the template and the examples, and the company's choice in "disponivel" survives.
      const stored = known.find(({ nome }) => nome === model.nome);
      if (!known.length)
        records.create({ ...model, dadosTeste, modulo: "produto", disponivel: true, registroPadrao: true });
      else if (stored && stored.template !== model.template)
        records.update(stored.id!, { ...stored, template: model.template, dadosTeste });
    }
  });
}
