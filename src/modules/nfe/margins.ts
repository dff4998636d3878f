/** The profit margins of linked products and their categories, as the register has them. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { isFuel } from "@/modules/forecourt/shared/fuel";
import { CategoriaService } from "@/modules/products/shared/CategoriaService";
import { ProdutoService } from "@/modules/products/shared/ProdutoService";
import { activeVariations } from "@/modules/products/shared/variations";
import type { Margins } from "./acceptance";

/** A failure leaves the items' own margins and the company's. */
export async function marginsOf(
  items: readonly NfeProdutoJson[],
): Promise<Pick<Margins, "margensProduto" | "margensCategoria">> {
  const margins: Pick<Margins, "margensProduto" | "margensCategoria"> = { margensProduto: {}, margensCategoria: {} };
  const ids = [...new Set(items.flatMap(({ produtoId }) => produtoId || []))];
  if (!ids.length) return margins;
  try {
    for (const product of await new ProdutoService().crudListByIds(ids)) {
      const { id, margemLucro, margemLucroAprazo, categoriaId = "" } = product;
      margins.margensProduto[id!] = {
        margemLucro: Number(margemLucro ?? 0),
        margemLucroAprazo: Number(margemLucroAprazo ?? 0),
        categoriaId,
        temVariacoes: activeVariations(product).length > 0,
        temLotes: product.hasBatchControl,
        custo: Number(product.precoCusto ?? 0),
        soInsumo: Boolean(product.insumo && !product.valorUnitario),
        naBomba: isFuel(product) && Number(product.valorUnitario) > 0,
      };
    }
    const wanted = [
      ...new Set(
        Object.values(margins.margensProduto).flatMap(
          ({ margemLucro, categoriaId }) => (!margemLucro && categoriaId) || [],
        ),
      ),
    ];
    for (const { id, margemLucroPadrao } of wanted.length ? await new CategoriaService().settled(wanted) : [])
      margins.margensCategoria[id!] = Number(margemLucroPadrao ?? 0);
  } catch (failure) {
    console.warn("Não foi possível carregar as margens de produto/categoria", failure);
  }
  return margins;
}
