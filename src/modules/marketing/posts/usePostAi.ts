import { computed, ref } from "vue";
import type {
  GeneratedPostJson,
  PublicationJson,
  SocialAccountJson,
  SocialMediaJson,
  SocialNetworkJson,
  SocialPostJson,
} from "#schema/socialpost/socialpost_pb.js";
import { getErrorMessage } from "@/core/services/errors";
import { getAiErrorMessage, handleAiFailure } from "@/modules/ai/shared/aiErrors";
import type { GeneratedImage } from "@/modules/products/shared/gallery";
import { SocialPostService } from "../shared/SocialPostService";
import { type Agent, aiMenu, buildTagsFromAiForm, generationSummaryLabel, newBrief, withAgent } from "./aiBrief";
import type { Notify } from "./usePostPublishing";

/** `_draft`: as it was sent. After a lost answer the same is sent again, and not a second picture with it. */
export type BatchPost = GeneratedPostJson & { _selected: boolean; _done?: boolean; _draft?: SocialPostJson };

interface Host {
  service: SocialPostService;
  notify: Notify;
  accounts: () => SocialAccountJson[];
  selectedNetwork: () => string | null;
  reload: () => unknown;
}

/** Has an AI write posts and draw their pictures. */
export function usePostAi({ service, notify, accounts, selectedNetwork, reload }: Host) {
  const aiForm = ref(newBrief());
  const showAIDialog = ref(false);
  const aiFromList = ref(false);
  const showBatchResults = ref(false);
  const generatingAI = ref(false);
  const creatingDrafts = ref(false);
  const batchPosts = ref<BatchPost[]>([]);
  const aiWithTextInImage = ref(false);
  const aiImageStyle = ref("");
  const aiMenuItems = computed(() => aiMenu(aiWithTextInImage.value, aiImageStyle.value));
  /** The post for which the dialog was opened: a late answer must not land in another one. */
  let owner = "";
  let turn = 0;

  const getDefaultStart = () => new Date(new Date(Date.now() + 86_400_000).setHours(10, 0, 0, 0)).toISOString();

  function open(fromList: boolean) {
    const {
      language,
      intelligenceGoal,
      intelligenceScore,
      performanceLevel = "",
      scoreReasons = [],
      recommendations = [],
      scoreSummary = "",
      publications = [],
    } = service.record;
    aiFromList.value = fromList;
    const networks = fromList ? [] : publications.flatMap(({ network }) => network ?? []);
    const selected = selectedNetwork() as SocialNetworkJson | null;
    Object.assign(aiForm.value, {
      scheduleStartDate: getDefaultStart(),
      ...(language && { language }),
      intelligenceGoal: intelligenceGoal || "engajamento",
      intelligenceScore: Number(intelligenceScore ?? 0) || 0,
      performanceLevel,
      scoreReasons: [...scoreReasons],
      recommendations: [...recommendations],
      scoreSummary,
      platforms: networks.length || fromList ? networks : selected ? [selected] : [],
    });
    owner = fromList ? "" : (service.record.id ?? "");
    showAIDialog.value = true;
  }

  function close() {
    turn++;
    showAIDialog.value = false;
    showBatchResults.value = false;
    generatingAI.value = false;
  }

  async function generate() {
    if (generatingAI.value) return;
    const current = ++turn;
    generatingAI.value = true;
    const { autoSchedule: _1, scheduleStartDate: _2, scheduleInterval: _3, ...brief } = aiForm.value;
    const [tone, size] = [brief.tone ?? "", brief.size ?? ""];
    const request = { ...brief, tone, size, platform: brief.platforms.length === 1 ? brief.platforms[0] : "" };
    try {
      const posts =
        brief.postCount > 1 ? await service.generateBatchAIPosts(request) : [await service.generateAIPost(request)];
      if (current !== turn) return;
      if (!posts.some(({ content }) => content)) return notify("A IA não retornou texto. Tente de novo.", "warning");
      batchPosts.value = posts.map((post, index) => ({ ...post, _selected: aiFromList.value || index === 0 }));
      showBatchResults.value = true;
    } catch (error) {
      if (current === turn && !handleAiFailure(error)) notify(getAiErrorMessage(error), "error");
    } finally {
      if (current === turn) generatingAI.value = false;
    }
  }

  const accountMembers = (network: string): PublicationJson => {
    const account = accounts().find((one) => one.network === network);
    return account
      ? {
          integrationId: account.integrationId,
          accountName: account.accountName,
          accountAvatar: account.avatarUrl ?? "",
        }
      : {};
  };

  async function storedImage(
    { imageBase64 = "", imageMimeType }: GeneratedPostJson,
    position: number,
  ): Promise<SocialMediaJson[]> {
    if (!imageBase64) return [];
    const { fileId, url, fileName, fileSize } = await service.uploadAIImage(imageBase64, imageMimeType || "image/png");
    return [
      {
        ...service.getMediaModel(),
        id: fileId,
        type: "MEDIA_TYPE_IMAGE",
        fileId,
        url,
        thumbnailUrl: url,
        fileName,
        fileSize,
        mediaOrigin: "ai_generated",
        position,
      },
    ];
  }

  async function applySelectedBatchPost() {
    const chosen = batchPosts.value.find(({ _selected }) => _selected);
    if (!chosen) return;
    if (owner !== (service.record.id ?? ""))
      return notify("Outro post está aberto agora. Abra o post para o qual o texto foi pedido.", "warning");
    const post = service.record;
    if (chosen.content) post.content = chosen.content;
    if (Array.isArray(chosen.hashtags)) post.hashtags = SocialPostService.normalizeTagStringArray(chosen.hashtags);
    const medias = post.medias ?? [];
    const added = await storedImage(chosen, medias.length + 1);
    if (post !== service.record) return;
    post.medias = [...medias, ...added];
    for (const network of aiForm.value.platforms) {
      const known = post.publications?.find((publication) => publication.network === network);
      if (!known)
        post.publications = [
          ...(post.publications ?? []),
          { ...service.getPublicationModel(), network, ...accountMembers(network) },
        ];
      else if (!known.integrationId) Object.assign(known, accountMembers(network));
    }
    post.aiGenerated = true;
    service.dispatch("onRecordChange", post);
    post.tags = SocialPostService.normalizeTagStringArray([...(post.tags ?? []), ...buildTagsFromAiForm(aiForm.value)]);
    close();
    notify("Conteúdo aplicado ao post atual. Revise e salve.", "success");
  }

  /** Each chosen post becomes a draft. What was made before a failure is not made again. */
  async function createDraftsFromBatch() {
    const chosen = batchPosts.value.filter(({ _selected, _done }) => _selected && !_done);
    if (!chosen.length || creatingDrafts.value) return;
    creatingDrafts.value = true;
    const { autoSchedule, scheduleStartDate, scheduleInterval, platforms } = aiForm.value;
    const done = () => batchPosts.value.filter(({ _done }) => _done).length;
    try {
      for (const entry of chosen) {
        if (!entry._draft) {
          const date =
            autoSchedule && scheduleStartDate
              ? new Date(
                  +new Date(scheduleStartDate) + done() * Math.max(1, scheduleInterval) * 86_400_000,
                ).toISOString()
              : undefined;
          entry._draft = {
            ...service.getModel(),
            title: (entry.content ?? "").slice(0, 60),
            content: entry.content ?? "",
            hashtags: entry.hashtags ?? [],
            tags: buildTagsFromAiForm(aiForm.value),
            status: "POST_STATUS_DRAFT",
            aiGenerated: true,
            medias: await storedImage(entry, 1),
            publications: platforms.map((network) => ({
              ...service.getPublicationModel(),
              network,
              ...accountMembers(network),
              scheduledAt: date,
            })),
          };
        }
        await service.createPost(entry._draft);
        Object.assign(entry, { _done: true, _selected: false });
      }
      const count = done();
      close();
      notify(`${count} rascunho(s) criado(s) com sucesso!`, "success");
      await reload();
    } catch (error) {
      notify(`Erro ao criar rascunhos: ${getErrorMessage(error, "erro inesperado")}`, "error");
    } finally {
      creatingDrafts.value = false;
    }
  }

  async function onMediaAiGenerate({
    applyImage,
    done,
  }: {
    applyImage: (image: GeneratedImage) => Promise<void>;
    done: () => void;
  }) {
    try {
      const { content = "", hashtags = [], language } = service.record;
      if (!content.trim()) return notify("Escreva o conteúdo do post antes de gerar imagem.", "warning");
      const { imageBase64, imageMimeType } = await service.generateAIImage({
        content: content.trim(),
        imageStyle: aiImageStyle.value,
        hashtags: hashtags.join(", "),
        language: language || "pt-BR",
        withText: aiWithTextInImage.value,
      });
      if (!imageBase64) return notify("A IA não retornou imagem.", "warning");
      await applyImage(await service.uploadAIImage(imageBase64, imageMimeType || "image/png"));
      notify("Imagem gerada com IA.", "success");
    } catch (error) {
      if (!handleAiFailure(error))
        notify(`Erro ao gerar imagem: ${getErrorMessage(error, "erro inesperado")}`, "error");
    } finally {
      done();
    }
  }

  function chooseAiOption(id: string) {
    const item = aiMenuItems.value.find((one) => one.id === id);
    if (item && "textMode" in item) aiWithTextInImage.value = item.textMode === true;
    if (item && "styleValue" in item) aiImageStyle.value = item.styleValue;
  }

  return {
    aiForm,
    showAIDialog,
    aiFromList,
    showBatchResults,
    generatingAI,
    creatingDrafts,
    batchPosts,
    aiMenuItems,
    openAIGenerator: () => open(false),
    openAIGeneratorFromList: () => open(true),
    onAgentSelected: (agent?: Agent | null) => (aiForm.value = withAgent(aiForm.value, agent)),
    generationSummaryLabel: computed(() => generationSummaryLabel(aiForm.value)),
    generate,
    close,
    applySelectedBatchPost,
    createDraftsFromBatch,
    onMediaAiGenerate,
    chooseAiOption,
  };
}
