/** Outside sources of pictures. Until companies can connect their own, there is a small bank of drawn ones. */
import {
  FileManagerService,
  type ExternalMediaJson,
  type ExternalMediaProviderJson,
} from "#schema/filemanager/filemanager_pb.js";
import { Content } from "../../core/content.ts";
import { notFound } from "../../core/errors.ts";
import { path, rule } from "../../core/rules.ts";
import { drawPicture, findPicture, searchPictures } from "./pictureBank.ts";
import { storeFile } from "./shared/contents.ts";

const BANK = "banco-de-imagens";
const addressOf = (id: string) => `/api/filemanager/external/pictures/${id}`;

const toMedia = ({ id, title }: { id: string; title: string }): ExternalMediaJson => ({
  id,
  title,
  url: addressOf(id),
  thumbnailUrl: addressOf(id),
  mediaType: "EXTERNAL_MEDIA_TYPE_IMAGE",
  fileExtension: "png",
  author: "Orbiva",
});

const bank: ExternalMediaProviderJson = {
  id: BANK,
  name: "Banco de imagens",
  sourceType: "EXTERNAL_MEDIA_PROVIDER_SOURCE_TYPE_STOCK",
  helpText: "Algumas imagens de demonstração: experimente café, praia ou frutas.",
};

rule(FileManagerService.method.listExternalMediaProviders, () => ({ providers: [bank] }));

const demandBank = (id = "") => {
  if (id !== BANK) throw notFound("Esta fonte de imagens não está conectada.");
};

rule(FileManagerService.method.searchExternalMedia, ({ providerId, query = "", page, pageSize }) => {
  demandBank(providerId);
  const [number, size] = [page || 1, pageSize || 20];
  const found = searchPictures(query);
  const items = found.slice((number - 1) * size, number * size).map(toMedia);
  return { items, page: number, pageSize: size, hasNextPage: found.length > number * size };
});

rule(FileManagerService.method.importExternalMedia, ({ providerId, mediaId = "", pathTable }, context) => {
  demandBank(providerId);
  const picture = findPicture(mediaId);
  if (!picture) throw notFound("Esta imagem não existe mais na fonte.");
  const base64Content = drawPicture(picture).toString("base64");
  const file = storeFile(context, {
    base64Content,
    fileName: `${mediaId}.png`,
    name: picture.title,
    contentType: "image/png",
    pathTable,
    isPublic: true,
  });
  return { file, media: toMedia(picture) };
});

path(
  "GET",
  "/filemanager/external/pictures/{id}",
  ({ id }) => {
    const picture = findPicture(String(id));
    if (!picture) throw notFound("Imagem não encontrada.");
    return new Content(drawPicture(picture), "image/png", `${picture.id}.png`);
  },
  { public: true },
);
