/** Photos and videos of products. The first photo is the cover. */
import { ProdutoSchema, type ProdutoJson, type ProdutoMediaJson } from "#schema/produto/produto_pb.js";
import { ProdutoService } from "#schema/produto/service_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";

/** Allows only own files and web pictures as addresses. */
function checkAddress({ url = "" }: ProdutoMediaJson): void {
  // Anchored at the start, so other schemes and a missing address are refused.
  if (!/^(https?:\/\/|\/api\/filemanager\/)/.test(url))
    throw invalid("O endereço da imagem deve começar com http.", "media.url");
}

/**
 * Shared path of the three rules below. "change" gets a copy of the list, and if it throws,
 * nothing is saved.
 */
function keep(
  context: Context,
  productId: string,
  change: (media: ProdutoMediaJson[]) => ProdutoMediaJson[],
): { produto: ProdutoJson } {
  const records = context.records(ProdutoSchema);
  const product = records.get(productId);
  const media = change([...(product.media ?? [])]);
  // Worked out again at each change, so removing the cover makes the next photo the cover. With
  // only videos, or nothing, there is none.
  const primaryMedia = media.find(({ mediaType }) => mediaType !== "VIDEO");
  return { produto: records.update(productId, { ...product, media, primaryMedia }) };
}

rule(ProdutoService.method.addMedia, ({ produtoId = "", media = {} }, context) => {
  checkAddress(media);
  const now = new Date().toISOString();
  // The id and the times stand after the sent fields, so they replace whatever the request holds.
  return keep(context, produtoId, (list) => [...list, { ...media, id: newId(), createdAt: now, updatedAt: now }]);
});

const placeOf = (list: ProdutoMediaJson[], id: string) => {
  const place = list.findIndex((media) => media.id === id);
  if (place < 0) throw notFound("Esta imagem não está mais no produto.");
  return place;
};

rule(ProdutoService.method.updateMedia, ({ produtoId = "", mediaId = "", media = {} }, context) => {
  checkAddress(media);
  return keep(context, produtoId, (list) => {
    const place = placeOf(list, mediaId);
    // Fields not sent keep their stored values. The id and the creation time are set last, so that
    // an update can't change them.
    return list.with(place, {
      ...list[place],
      ...media,
      id: mediaId,
      createdAt: list[place].createdAt,
      updatedAt: new Date().toISOString(),
    });
  });
});

rule(ProdutoService.method.deleteMedia, ({ produtoId = "", mediaId = "" }, context) =>
  keep(context, produtoId, (list) => list.toSpliced(placeOf(list, mediaId), 1)),
);
