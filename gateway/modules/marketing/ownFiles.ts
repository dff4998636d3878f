/** Deletes files that were made for a post together with it, unless another record uses them. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { EcommerceSchema } from "#schema/ecommerce/ecommerce_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { FileSchema } from "#schema/filemanager/filemanager_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { SocialPostSchema, type SocialMediaJson } from "#schema/socialpost/socialpost_pb.js";
import type { Context } from "../../core/context.ts";
import { removeFile } from "../files/shared/contents.ts";

/** Sources of media that existed before the post, and are never deleted with it. */
const foreign = new Set(["gallery", "external_url"]);

function isShownElsewhere(context: Context, id: string): boolean {
  const contains = (fieldName: string) => ({ conditions: [{ fieldName, operator: "CONTAINS" as const, value: id }] });
  return (
    context.records(SocialPostSchema).exists(contains("medias[*].fileId")) ||
    context.records(CreativeSchema).exists(contains("htmlContent")) ||
    context.records(ProdutoSchema).exists(contains("media[*].fileId")) ||
    context.records(ServicoSchema).exists(contains("ecommerce.media[*].fileId")) ||
    context.records(CategoriaSchema).exists(contains("imageUrl")) ||
    // Banners, logos and slides may use the file by its address.
    context
      .records(EcommerceSchema)
      .list()
      .some((store) => JSON.stringify(store).includes(id))
  );
}

/** Deletes unused files; call it after the post was stored without them. */
export function dropOwnFiles(
  context: Context,
  before: readonly SocialMediaJson[] = [],
  now: readonly SocialMediaJson[] = [],
): void {
  const kept = new Set(now.map(({ fileId }) => fileId));
  for (const { fileId = "", mediaOrigin = "" } of before) {
    if (
      !fileId ||
      kept.has(fileId) ||
      foreign.has(mediaOrigin) ||
      !context.records(FileSchema).find(fileId) ||
      isShownElsewhere(context, fileId)
    )
      continue;
    removeFile(context, fileId);
  }
}
