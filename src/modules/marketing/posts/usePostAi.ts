/*
 * Has an AI write one or several posts from a brief and turns the results into changes of the open
 * post or into new drafts. Opening fills the brief from the open post or for the list, generate
 * stores the answers in batchPosts, and the user's ticks there decide what is used. From then on
 * one path applies the first ticked text to the open record, the other creates a draft for each
 * ticked post. Both upload pictures through storedImage and take account data from accountMembers.
 */
import { computed, ref, toRef } from "vue";
import type {
  GeneratedPostJson,
  PublicationJson,
  SocialAccountJson,
  SocialMediaJson,
  SocialNetworkJson,
  SocialPostJson,
} from "#schema/socialpost/socialpost_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { withAi } from "@/modules/ai/shared/aiErrors";
import { SocialPostService } from "../shared/SocialPostService";
import { type Agent, buildTagsFromAiForm, generationSummaryLabel, newBrief, withAgent } from "./aiBrief";
import type { Notify } from "./usePostPublishing";
import { getDefaultSchedule } from "./usePostSchedule";
import { useAiPictures } from "./useAiPictures";

/** `_draft`: the post as it was sent. A retry after a lost answer sends the same, without a second picture. */
type BatchPost = GeneratedPostJson & { _selected: boolean; _done?: boolean; _draft?: SocialPostJson };

interface Host {
  service: SocialPostService;
  notify: Notify;
  /**
   * A function, as is selectedNetwork, so that the current value is read at the time of use.
   */
  accounts: () => SocialAccountJson[];
  selectedNetwork: () => string | null;
  reload: () => unknown;
}

/** Has an AI write posts, and draw their pictures. */
export function usePostAi({ service, notify, accounts, selectedNetwork, reload }: Host) {
  const aiForm = ref(newBrief());
  const showAIDialog = ref(false);
  const aiFromList = ref(false);
  const showBatchResults = ref(false);
  const generating = useLoad("", "notice");
  const creating = useWork("", "notice");
  const batchPosts = ref<BatchPost[]>([]);
  /** The post for which the dialog was opened: a late answer must not land in another one. */
  let owner = "";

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
    // From the list the open post has no say, so no network is preselected. Otherwise the post's
    // own networks win over the selected one.
    const networks = fromList ? [] : publications.flatMap(({ network }) => network ?? []);
    const selected = selectedNetwork() as SocialNetworkJson | null;
    // Fields not named here, such as tone and objective, keep what was entered before. The reasons
    // and recommendations are copied, so changing the form's lists leaves the post alone.
    Object.assign(aiForm.value, {
      scheduleStartDate: getDefaultSchedule(),
      ...(language && { language }),
      intelligenceGoal: intelligenceGoal || "engajamento",
      intelligenceScore: Number(intelligenceScore ?? 0) || 0,
      performanceLevel,
      scoreReasons: [...scoreReasons],
      recommendations: [...recommendations],
      scoreSummary,
      platforms: networks.length || fromList ? networks : selected ? [selected] : [],
    });
    // Compared with the open record in applyChosen, before anything is written.
    owner = fromList ? "" : (service.record.id ?? "");
    showAIDialog.value = true;
  }

  function close() {
    generating.drop();
    showAIDialog.value = false;
    showBatchResults.value = false;
  }

  async function generate() {
    if (generating.isBusy) return;
    // The schedule fields stay out of the request; dateOf reads them when drafts are made.
    const { autoSchedule: _1, scheduleStartDate: _2, scheduleInterval: _3, ...brief } = aiForm.value;
    // A cleared choice is null in the form, but the request carries an empty string.
    const [tone, size] = [brief.tone ?? "", brief.size ?? ""];
    // The single platform is filled only when exactly one is chosen; the full list goes along
    // either way.
    const request = { ...brief, tone, size, platform: brief.platforms.length === 1 ? brief.platforms[0] : "" };
    const write = async () =>
      brief.postCount > 1 ? service.generateBatchAIPosts(request) : [await service.generateAIPost(request)];
    await generating.run(
      () => withAi(write),
      (posts) => {
        if (!posts) return;
        if (!posts.some(({ content }) => content)) return notify("A IA não retornou texto. Tente de novo.", "warning");
        // From the list every post starts ticked, since each can become a draft. For an open post
        // only the first is, because just one can be applied.
        batchPosts.value = posts.map((post, index) => ({ ...post, _selected: aiFromList.value || index === 0 }));
        showBatchResults.value = true;
      },
    );
  }

  // Uses the first account of the network. Without one it returns an empty object, so spreading it
  // leaves the publication model's own values in place.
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
    // A text without a picture gives an empty list, which callers can spread or store directly.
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

  const applying = useWork("", "notice");
  const applySelectedBatchPost = () => applying.run(applyChosen, { failed: "erro inesperado" });
  async function applyChosen() {
    // With several ticked, the first in the list is applied.
    const chosen = batchPosts.value.find(({ _selected }) => _selected);
    if (!chosen) return;
    if (owner !== (service.record.id ?? ""))
      return notify("Outro post está aberto agora. Abra o post para o qual o texto foi pedido.", "warning");
    const post = service.record;
    // An answer without text leaves the existing caption alone.
    if (chosen.content) post.content = chosen.content;
    if (Array.isArray(chosen.hashtags)) post.hashtags = SocialPostService.normalizeTagStringArray(chosen.hashtags);
    const medias = post.medias ?? [];
    const added = await storedImage(chosen, medias.length + 1);
    // Another record may have been opened during the upload. The object itself is compared, so the
    // rest is not applied to a post that is no longer open.
    if (post !== service.record) return;
    post.medias = [...medias, ...added];
    for (const network of aiForm.value.platforms) {
      // A missing network gets a new publication, and one without an integration gets the
      // account's data. A publication that already has an integration is left as it is.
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

  /** The day after the one before, where they are to go out one by one. */
  function dateOf(index: number): string | undefined {
    const { autoSchedule, scheduleStartDate, scheduleInterval } = aiForm.value;
    if (!autoSchedule || !scheduleStartDate) return undefined;
    // Steps are whole 24-hour days, at least one: starting on 1 March with an interval of 2, index
    // 2 falls on 5 March. The index counts from 0, so the first post goes out at the start itself.
    return new Date(+new Date(scheduleStartDate) + index * Math.max(1, scheduleInterval) * 86_400_000).toISOString();
  }

  // Uploads the picture as part of building the draft, so building it twice would store the
  // picture twice. The title is the first 60 characters of the text, and every chosen network
  // shares the same date.
  const draftOf = async (post: BatchPost, scheduledAt?: string): Promise<SocialPostJson> => ({
    ...service.getModel(),
    title: (post.content ?? "").slice(0, 60),
    content: post.content ?? "",
    hashtags: post.hashtags ?? [],
    tags: buildTagsFromAiForm(aiForm.value),
    status: "POST_STATUS_DRAFT",
    aiGenerated: true,
    medias: await storedImage(post, 1),
    publications: aiForm.value.platforms.map((network) => ({
      ...service.getPublicationModel(),
      network,
      ...accountMembers(network),
      scheduledAt,
    })),
  });

  /** Each chosen post becomes a draft. What was made before a failure is not made again. */
  async function createDraftsFromBatch() {
    // Posts finished in an earlier run are skipped, so trying again after a failure continues with
    // the rest.
    const chosen = batchPosts.value.filter(({ _selected, _done }) => _selected && !_done);
    if (!chosen.length) return;
    const done = () => batchPosts.value.filter(({ _done }) => _done).length;
    const create = async () => {
      for (const entry of chosen) {
        // The number already done serves as the index, so a retry carries on the dates: with two
        // made, the third gets index 2. A draft kept from a failed attempt is sent again with its
        // date and picture.
        entry._draft ??= await draftOf(entry, dateOf(done()));
        await service.createPost(entry._draft);
        // Marked only after createPost has succeeded, one post at a time. A failure stops the loop
        // and leaves this entry and the later ones ticked.
        Object.assign(entry, { _done: true, _selected: false });
      }
      // Includes drafts from earlier runs of the same batch, so the notice gives the total.
      const count = done();
      close();
      notify(`${count} rascunho(s) criado(s) com sucesso!`, "success");
      await reload();
    };
    await creating.run(create, { failed: (reason) => `Erro ao criar rascunhos: ${reason || "erro inesperado"}` });
  }

  return {
    aiForm,
    showAIDialog,
    aiFromList,
    showBatchResults,
    generatingAI: toRef(generating, "isBusy"),
    creatingDrafts: toRef(creating, "isBusy"),
    batchPosts,
    ...useAiPictures(service, notify),
    openAIGenerator: () => open(false),
    openAIGeneratorFromList: () => open(true),
    // The whole form is replaced by what withAgent returns, which fills in a tone only where it is
    // null.
    onAgentSelected: (agent?: Agent | null) => (aiForm.value = withAgent(aiForm.value, agent)),
    generationSummaryLabel: computed(() => generationSummaryLabel(aiForm.value)),
    generate,
    close,
    applySelectedBatchPost,
    createDraftsFromBatch,
  };
}
