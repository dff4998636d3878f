/** Connected picture banks, simulated with a few drawn pictures and videos. */
import {
  FileManagerService,
  type ExternalMediaJson,
  type ExternalMediaProviderJson,
} from "#schema/filemanager/filemanager_pb.js";
import { IntegrationSchema, type IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { providerLabel, serviceKey } from "../../../src/modules/integrations/shared/catalog.ts";
import { isOperational } from "../../../src/modules/integrations/shared/integrationEnums.ts";
import { Content } from "../../core/content.ts";
import type { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { notFound, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { path, rule } from "../../core/rules.ts";
import { credentialsOf, keyOf } from "../integrations/shared/credentials.ts";
import { playedProviders } from "../integrations/shared/playedProviders.ts";
import { drawPicture, findPicture, type Scene, searchPictures, videoOf } from "./pictureBank.ts";
import { storeFile } from "./shared/contents.ts";

const addressOf = (id: string) => `/api/filemanager/external/pictures/${id}`;
const VIDEO = "-video";

const pictureOf = ({ id, title }: Scene): ExternalMediaJson => ({
  id,
  title,
  url: addressOf(id),
  thumbnailUrl: addressOf(id),
  mediaType: "EXTERNAL_MEDIA_TYPE_IMAGE",
  fileExtension: "png",
  author: "Orbiva",
});

const mediaOf = (scene: Scene, hasVideos: boolean): ExternalMediaJson[] => [
  pictureOf(scene),
  ...(hasVideos && scene.hasVideo
    ? [
        {
          ...pictureOf(scene),
          id: scene.id + VIDEO,
          title: `${scene.title} (vídeo)`,
          url: addressOf(scene.id + VIDEO),
          mediaType: "EXTERNAL_MEDIA_TYPE_VIDEO" as const,
          fileExtension: "webm",
        },
      ]
    : []),
];

const banks = (context: Context): IntegrationJson[] =>
  context
    .records(IntegrationSchema)
    .list()
    .filter((one) => one.providerInfo?.category === "PROVIDER_CATEGORY_STOCK_IMAGES" && isOperational(one));

const toSource = ({ id, name, service = "", providerInfo }: IntegrationJson): ExternalMediaProviderJson => ({
  id,
  name: name || providerLabel(service),
  provider: providerInfo?.provider,
  integrationId: id,
  sourceType: "EXTERNAL_MEDIA_PROVIDER_SOURCE_TYPE_STOCK",
  helpText: "Algumas imagens de demonstração: experimente café, praia ou frutas.",
});

rule(FileManagerService.method.listExternalMediaProviders, (_request, context) => ({
  providers: banks(context).map(toSource),
}));

/** Signs in to a picture bank; refuses if its connection does not work. */
async function enter(context: Context, id = ""): Promise<{ hasVideos: boolean }> {
  const bank = banks(context).find((one) => one.id === id);
  if (!bank) throw notFound("Esta fonte de imagens não está mais conectada.");
  const service = serviceKey(bank.service);
  try {
    const key = keyOf(credentialsOf(context, id));
    const { refused } = await playedProviders.ask(context, newId(), { service, key });
    if (refused) throw new Refusal(502, "UNAVAILABLE", `${providerLabel(service)}: ${refused.text}`);
  } catch (error) {
    if (error instanceof NoAnswer)
      throw new Refusal(502, "UNAVAILABLE", `${providerLabel(service)} não respondeu. Tente de novo em instantes.`);
    throw error;
  }
  return { hasVideos: service !== "unsplash" };
}

rule(FileManagerService.method.searchExternalMedia, async ({ providerId, query = "", page, pageSize }, context) => {
  const { hasVideos } = await enter(context, providerId);
  const [number, size] = [page || 1, pageSize || 20];
  const found = searchPictures(query).flatMap((scene) => mediaOf(scene, hasVideos));
  return {
    items: found.slice((number - 1) * size, number * size),
    page: number,
    pageSize: size,
    hasNextPage: found.length > number * size,
  };
});

/** The content of an item: its picture or video. */
function contentOf(mediaId: string): { media: ExternalMediaJson; bytes: Buffer; type: string } {
  const scene = findPicture(mediaId.replace(VIDEO, ""));
  const media = scene && mediaOf(scene, true).find(({ id }) => id === mediaId);
  if (!media) throw notFound("Esta mídia não existe mais na fonte.");
  return mediaId.endsWith(VIDEO)
    ? { media, bytes: videoOf(scene), type: "video/webm" }
    : { media, bytes: drawPicture(scene), type: "image/png" };
}

rule(FileManagerService.method.importExternalMedia, async ({ providerId, mediaId = "", pathTable }, context) => {
  await enter(context, providerId);
  const { media, bytes, type } = contentOf(mediaId);
  const file = storeFile(context, {
    base64Content: bytes.toString("base64"),
    fileName: `${mediaId}.${media.fileExtension}`,
    name: media.title,
    contentType: type,
    pathTable,
    isPublic: true,
  });
  return { file, media };
});

path(
  "GET",
  "/filemanager/external/pictures/{id}",
  ({ id }) => {
    const { media, bytes, type } = contentOf(String(id));
    return new Content(bytes, type, `${media.id}.${media.fileExtension}`);
  },
  { public: true },
);
