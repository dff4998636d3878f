/*
 * Fills a context with sample files, first short texts and then drawn pictures. Both are encoded
 * as base64 and go through storeFile, which decodes and checks them like an upload. With the size
 * "full" it stores all six texts and six pictures; with another size, the first two of each.
 */
import type { Sample } from "../../core/samples/samples.ts";
import { drawPicture, searchPictures } from "./pictureBank.ts";
import { storeFile } from "./shared/contents.ts";

/**
 * The first two rows form the small set, so their order matters. The restricted row is stored with
 * an empty link.
 */
const texts: [pathTable: string, fileName: string, text: string, restricted?: true][] = [
  ["uploads", "tabela-de-frete.csv", "Cidade;Valor\r\nBelo Horizonte;12,00\r\nContagem;18,00\r\nNova Lima;22,00\r\n"],
  ["uploads", "horario-de-funcionamento.txt", "Segunda a sexta: 8h às 19h\r\nSábado: 8h às 14h\r\n"],
  ["contract", "contrato-de-aluguel.txt", "Contrato de aluguel do ponto da Savassi.\r\n", true],
  ["support_case_attachments", "foto-da-entrega.txt", "Cliente confirmou a entrega.\r\n"],
  ["org_config", "aviso-de-privacidade.txt", "Aviso de privacidade da loja.\r\n"],
  ["teamchat_attachments", "escala-do-sabado.csv", "Nome;Entrada\r\nCamila;8h\r\nJoana;9h\r\n"],
];

const sample: Sample = (context, size) => {
  for (const [pathTable, fileName, text, restricted] of size === "full" ? texts : texts.slice(0, 2)) {
    const contentType = fileName.endsWith(".csv") ? "text/csv" : "text/plain";
    storeFile(context, {
      pathTable,
      fileName,
      contentType,
      restricted,
      base64Content: Buffer.from(text).toString("base64"),
    });
  }
  const origins = [
    "fotos_produtos_jpg",
    "social_post_media",
    "estoque_produto",
    "org_logo",
    "fotos_produtos_jpg",
    "estoque_produto",
  ];
  // An empty query has no words to match, so every scene comes back in bank order. The index also
  // picks the origin: past the end of origins, pathTable would be undefined and storeFile would
  // fall back to "uploads".
  for (const [index, picture] of searchPictures("")
    .slice(0, size === "full" ? 6 : 2)
    .entries()) {
    const base64Content = drawPicture(picture).toString("base64");
    storeFile(context, {
      pathTable: origins[index],
      fileName: `${picture.id}.png`,
      name: picture.title,
      contentType: "image/png",
      base64Content,
    });
  }
};
export default sample;
