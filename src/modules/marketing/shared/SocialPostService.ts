import { SocialPostService as calls } from "#schema/socialpost/socialpost_calls.js";
import type {
  ApprovalStatusJson,
  GenerateImageRequestJson,
  GenerateRequestJson,
  PublicationJson,
  PublicationStatusJson,
  SocialMediaJson,
  SocialPostJson,
} from "#schema/socialpost/socialpost_pb.js";
import { fileAddress, FileManagerService } from "@/core/files/FileManagerService";
import { type DateValue, formatDatetime, toTimestamp } from "@/core/format/dates";
import { escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { type AnyRecord, BaseService, type ListParams } from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { newUuid } from "@/core/services/records";
import { getSelectedAiIntegrationId } from "@/modules/ai/shared/aiSelection";
import { sendHeldFiles } from "@/modules/products/shared/heldFiles";
import { socialPostFields } from "./fields";
import { buildUtmLink } from "./utm";
import {
  getCharacterLimit,
  getNetworkInfo,
  networkOptions,
  normalizeTagStringArray,
  publishedContentFor,
} from "./networks";

type Tone = "default" | "info" | "success" | "warning" | "danger";

export interface Situation {
  key: string;
  label: string;
  type: Tone;
  color: string;
  bg: string;
  icon: string;
}

const publicationStates: Record<string, { text: string; color: string; type: Tone; border: string }> = {
  DRAFT: { text: "Rascunho", color: "var(--text-muted)", type: "default", border: "var(--line)" },
  SCHEDULED: { text: "Agendado", color: "var(--info)", type: "info", border: "var(--info)" },
  PUBLISHING: { text: "Publicando", color: "var(--warning)", type: "warning", border: "var(--warning)" },
  PUBLISHED: { text: "Publicado", color: "var(--success)", type: "success", border: "var(--success)" },
  FAILED: { text: "Falhou", color: "var(--danger)", type: "danger", border: "var(--danger)" },
  CANCELLED: { text: "Cancelado", color: "var(--text-faint)", type: "default", border: "var(--line-strong)" },
  REMOVED: { text: "Removido", color: "var(--warning)", type: "warning", border: "#f97316" },
  UNPUBLISHED: { text: "Despublicado", color: "var(--text-faint)", type: "default", border: "var(--line-strong)" },
};
const stateOf = (status = "") => publicationStates[status.replace("PUBLICATION_STATUS_", "")];

const approvals: Record<string, string> = {
  APPROVAL_STATUS_PENDING: "Aguardando aprovação",
  APPROVAL_STATUS_APPROVED: "Aprovado",
  APPROVAL_STATUS_CHANGES_REQUESTED: "Ajustes pedidos",
};

const splitWords = (value: unknown): string[] =>
  typeof value === "string"
    ? value
        .split(",")
        .map((word) => word.trim())
        .filter(Boolean)
    : Array.isArray(value)
      ? (value as string[])
      : [];

const look = (type: Tone) => ({
  type,
  color: type === "default" ? "var(--text-muted)" : `var(--${type})`,
  bg: type === "default" ? "var(--page)" : `var(--${type}-soft)`,
});

/** What of a post is the server's alone. */
const serverMembers = [
  "status",
  "number",
  "createdBy",
  "updatedBy",
  "nextScheduledAt",
  "approvalStatus",
  "approvalBy",
  "approvalByName",
  "approvalAt",
  "approvalNote",
  "revision",
  "createdAt",
  "updatedAt",
  "totalInteractions",
  "totalImpressions",
  "totalReach",
  "totalViews",
  "totalFollows",
  "totalClicks",
  "totalSaves",
  "engagementRate",
  "clickThroughRate",
  "intelligenceScore",
  "performanceLevel",
  "scoreSummary",
  "scoreReasons",
  "recommendations",
  "totalPaidSpend",
  "totalPaidImpressions",
  "totalPaidClicks",
  "totalPaidConversions",
  "totalPaidRevenue",
  "paidRoi",
] as const;

/** The media of the open post. Nothing goes to the server until the post is saved. */
export class SocialPostMediaService extends BaseService<SocialMediaJson> {
  constructor(post: SocialPostService) {
    super({ parent: post });
    this.setRecord();
  }

  private get owner(): SocialPostJson {
    return this.parent!.record as SocialPostJson;
  }

  override getModel(): SocialMediaJson {
    return {
      id: "",
      mediaType: 1,
      url: "",
      thumbnailUrl: "",
      fileId: "",
      fileName: "",
      displayName: "",
      fileExtension: "",
      fileSize: 0,
      mediaOrigin: "upload",
      canvaDesignId: "",
      type: "MEDIA_TYPE_IMAGE",
      position: 0,
    };
  }

  private built(): SocialMediaJson {
    const record = { ...this.getModel(), ...this.record } as SocialMediaJson & { mediaType?: unknown };
    const isVideo = record.mediaType === 2 || (record.mediaType as unknown) === "VIDEO";
    return {
      ...record,
      id: record.id || newUuid(),
      mediaType: isVideo ? 2 : 1,
      type: isVideo ? "MEDIA_TYPE_VIDEO" : "MEDIA_TYPE_IMAGE",
      thumbnailUrl: record.thumbnailUrl || record.url,
      fileName: record.fileName || record.displayName,
      mediaOrigin: record.mediaOrigin || "upload",
      fileSize: Number(record.fileSize ?? 0),
    };
  }

  private answer(medias: SocialMediaJson[]) {
    this.owner.medias = medias;
    this.parent!.dispatch("onRecordChange", this.owner);
    return Promise.resolve({ record: this.owner as never });
  }

  override crudCreate = () => {
    const medias = this.owner.medias ?? [];
    const now = new Date().toISOString();
    return this.answer([...medias, { ...this.built(), createdAt: now, updatedAt: now, position: medias.length + 1 }]);
  };

  override crudUpdate = () => {
    const built = this.built();
    return this.answer(
      (this.owner.medias ?? []).map((media) =>
        media.id === built.id ? { ...media, ...built, updatedAt: new Date().toISOString() } : media,
      ),
    );
  };

  override crudDelete = async () => {
    const { id } = this.record;
    await this.answer((this.owner.medias ?? []).filter((media) => media.id !== id));
    return true;
  };
}

/** Posts for social networks. */
export class SocialPostService extends BaseService<SocialPostJson> {
  private readonly once = new OnceKeys();
  readonly mediaSchema: SocialPostMediaService;
  readonly networkOptions = networkOptions;
  readonly findViewModes = [
    "list",
    "report",
    { id: "agenda", icon: "ri-calendar-line", hint: "Agenda" },
    { id: "mkt-dashboard", icon: "ri-pie-chart-2-line", hint: "Dashboard" },
  ];

  constructor() {
    super();
    this.calls = calls;
    this.entityKey = "socialPost";
    this.filterModule = "social.post";
    this.fields = socialPostFields;
    this.findGridColumns = [
      { name: "number", caption: "Nº", width: 60, alignment: "right" },
      { name: "title", caption: "Post", width: "*", minWidth: 260, cellTemplate: "custom-column-post" },
      {
        name: "publications",
        caption: "Redes",
        width: 130,
        allowSorting: false,
        cellTemplate: "custom-column-networks",
      },
      {
        name: "status",
        caption: "Situação",
        width: 190,
        isSized: true,
        cellTemplate: (_cell, { data }) => this.situationHtml(data),
      },
      {
        name: "approvalStatus",
        caption: "Aprovação",
        width: 170,
        customizeText: ({ value }) => this.getApprovalInfo(String(value)).label,
      },
      {
        name: "nextScheduledAt",
        caption: "Próxima saída",
        width: 150,
        customizeText: ({ value }) => (value ? formatDatetime(String(value), "DD/MM/YYYY HH:mm") : ""),
      },
      {
        name: "engagementRate",
        caption: "Engajamento",
        width: 110,
        alignment: "right",
        customizeText: ({ value }) =>
          Number(value) ? `${(Number(value) * 100).toLocaleString("pt-BR", { maximumFractionDigits: 1 })} %` : "",
      },
    ];
    this.findFilters = [
      { name: "main", type: "textbox", width: 340, label: "Buscar por título ou legenda" },
      {
        name: "network",
        type: "combobox",
        label: "Rede",
        options: [{ value: "", text: "Todas" }, ...networkOptions.map(({ value, text }) => ({ value, text }))],
      },
      {
        name: "status",
        type: "combobox",
        label: "Situação",
        options: [
          ["", "Todas"],
          ["POST_STATUS_DRAFT", "Rascunho"],
          ["POST_STATUS_SCHEDULED", "Agendado"],
          ["POST_STATUS_PARTIALLY_PUBLISHED", "Parcialmente publicado"],
          ["POST_STATUS_PUBLISHED", "Publicado"],
          ["POST_STATUS_FAILED", "Falhou"],
        ].map(([value, text]) => ({ value, text })),
      },
    ];
    this.mediaSchema = new SocialPostMediaService(this);
    this.setRecord();
  }

  // --- Records

  override async save(params?: Parameters<BaseService<SocialPostJson>["save"]>[0]) {
    await sendHeldFiles(this.record.medias ?? [], "social_post_media");
    return super.save(params);
  }

  override getModel(): SocialPostJson {
    return {
      id: "",
      content: "",
      hashtags: [],
      medias: [],
      publications: [],
      status: "POST_STATUS_DRAFT",
      title: "",
      number: 0,
      createdBy: "",
      updatedBy: "",
      language: "pt-BR",
      tags: [],
      aiGenerated: false,
      aiProvider: "",
      aiModel: "",
      approvalStatus: "APPROVAL_STATUS_PENDING",
      approvalBy: "",
      approvalByName: "",
      approvalNote: "",
      intelligenceGoal: "engajamento",
      totalInteractions: 0,
      totalImpressions: 0,
      totalReach: 0,
      totalViews: 0,
      totalFollows: 0,
      totalClicks: 0,
      totalSaves: 0,
      engagementRate: 0,
      clickThroughRate: 0,
      intelligenceScore: 0,
      performanceLevel: "",
      scoreSummary: "",
      scoreReasons: [],
      recommendations: [],
      totalPaidSpend: 0,
      totalPaidImpressions: 0,
      totalPaidClicks: 0,
      totalPaidConversions: 0,
      totalPaidRevenue: 0,
      paidRoi: 0,
    };
  }

  getPublicationModel(): PublicationJson {
    return {
      id: "",
      integrationId: "",
      accountName: "",
      accountAvatar: "",
      publishNow: false,
      status: "PUBLICATION_STATUS_DRAFT",
      externalPostId: "",
      externalUrl: "",
      errorMessage: "",
      customContent: "",
      customHashtags: [],
      likes: 0,
      commentsCount: 0,
      shares: 0,
      impressions: 0,
      reach: 0,
      views: 0,
      saves: 0,
      clicks: 0,
      profileVisits: 0,
      follows: 0,
      videoWatchTimeSeconds: 0,
      adsCampaignId: "",
      adsCampaignName: "",
      paidSpend: 0,
      paidImpressions: 0,
      paidClicks: 0,
      paidConversions: 0,
      paidRevenue: 0,
      paidRoi: 0,
      boostSource: "",
    };
  }

  getMediaModel = () => this.mediaSchema.getModel();
  static normalizeTagStringArray = normalizeTagStringArray;

  override prepareRecord(record: SocialPostJson): SocialPostJson {
    const number = (value: unknown) => Number(value ?? 0) || 0;
    const texts = (value: unknown) => (Array.isArray(value) ? (value as string[]).filter(Boolean) : []);
    return {
      ...record,
      hashtags: normalizeTagStringArray(splitWords(record.hashtags)),
      tags: normalizeTagStringArray(splitWords(record.tags)),
      medias: record.medias ?? [],
      publications: (record.publications ?? []).map((publication) => ({
        ...this.getPublicationModel(),
        ...publication,
        scheduledAt: publication.scheduledAt ? toTimestamp(publication.scheduledAt) : undefined,
        customHashtags: splitWords(publication.customHashtags),
      })),
      scoreReasons: texts(record.scoreReasons),
      recommendations: texts(record.recommendations),
      intelligenceGoal: record.intelligenceGoal || "engajamento",
      performanceLevel: record.performanceLevel ?? "",
      scoreSummary: record.scoreSummary ?? "",
      intelligenceScore: number(record.intelligenceScore),
      engagementRate: number(record.engagementRate),
      clickThroughRate: number(record.clickThroughRate),
      totalPaidSpend: number(record.totalPaidSpend),
      totalPaidRevenue: number(record.totalPaidRevenue),
      paidRoi: number(record.paidRoi),
    };
  }

  override async crudList(params: ListParams = {}): Promise<SocialPostJson[]> {
    const { ids, ...filter } = params as ListParams & {
      status?: string;
      network?: string;
      scheduledFrom?: DateValue;
      scheduledTo?: DateValue;
    };
    const { status, network, scheduledFrom, scheduledTo } = filter;
    const top = {
      ...(status && { status }),
      ...(network && { network }),
      ...(scheduledFrom && { scheduledFrom: toTimestamp(scheduledFrom) }),
      ...(scheduledTo && { scheduledTo: toTimestamp(scheduledTo) }),
    };
    try {
      return (await this.call(calls.list, { filter, ...(ids && { ids }), ...top } as never)).socialPostList ?? [];
    } catch (error) {
      console.error("Erro ao listar social posts:", error);
      throw error;
    }
  }

  override async crudGet(id: string): Promise<SocialPostJson | undefined> {
    return (await this.call(calls.get, { id })).socialPost;
  }

  /**
   * A newer state of a post from the server. If it is the open one, what was typed and not saved stays: only what the
   * server alone writes is renewed, for each publication too.
   */
  take(post?: SocialPostJson | null): void {
    if (!post?.id || post.id !== this.record.id) return;
    if (!this.recordChanged()) return this.mergeRecord(post);
    const renewed = new Map(post.publications?.map((publication) => [publication.id, publication]));
    const server = Object.fromEntries(serverMembers.map((name) => [name, post[name]]));
    const typed = this.record;
    const publications = (typed.publications ?? []).map((publication) => {
      const now = renewed.get(publication.id);
      if (!now) return publication;
      return now.status === "PUBLICATION_STATUS_PUBLISHED" || now.status === "PUBLICATION_STATUS_PUBLISHING"
        ? now
        : {
            ...now,
            scheduledAt: publication.scheduledAt,
            publishNow: publication.publishNow,
            integrationId: publication.integrationId,
            accountName: publication.accountName,
            accountAvatar: publication.accountAvatar,
            customContent: publication.customContent,
            customHashtags: publication.customHashtags,
          };
    });
    const medias = typed.medias;
    this.setRecord(post);
    this.record = { ...typed, ...server, publications, medias };
    this.selectChildrenData();
  }

  /** A copy as a draft without dates, stored at once; the open post stays as it is. */
  async clonaPost(id?: string): Promise<{ record: SocialPostJson }> {
    const source = id ? await this.crudGet(id) : undefined;
    if (!source) throw errorRecord("post não encontrado");
    const copy: SocialPostJson = {
      ...this.getModel(),
      title: `${(source.title ?? "").trim().slice(0, 92)} (cópia)`.trim(),
      content: source.content ?? "",
      hashtags: [...(source.hashtags ?? [])],
      tags: [...(source.tags ?? [])],
      language: source.language || "pt-BR",
      aiGenerated: source.aiGenerated === true,
      medias: (source.medias ?? []).map((media, index) => ({
        ...this.getMediaModel(),
        ...media,
        id: "",
        position: index + 1,
      })),
      publications: (source.publications ?? []).map(
        ({ network, integrationId, accountName, accountAvatar, customContent = "", customHashtags = [] }) => ({
          ...this.getPublicationModel(),
          network,
          integrationId,
          accountName,
          accountAvatar,
          customContent,
          customHashtags: [...customHashtags],
        }),
      ),
    };
    return this.createPost(copy, this.once.of("clone", id));
  }

  async createPost(
    post: SocialPostJson,
    once = this.once.of("create", JSON.stringify([post.title, post.content])),
  ): Promise<{ record: SocialPostJson }> {
    const { socialPost = {} } = await this.call(calls.create, { socialPost: this.prepareRecord(post) }, { once });
    return { record: socialPost };
  }

  /** Writes the dates of a post that is not open. */
  async updatePost(post: SocialPostJson): Promise<SocialPostJson> {
    return (
      (
        await this.call(calls.update, {
          id: post.id,
          socialPost: this.prepareRecord(post),
          updateMask: { paths: ["publications"] },
        })
      ).socialPost ?? {}
    );
  }

  // --- Steps on the server

  async listAccounts() {
    return (await this.call(calls.listAccounts, {})).accounts ?? [];
  }

  publishNow(id: string, publicationId: string) {
    return this.call(
      calls.publish,
      { id, publicationId },
      { timeout: 60_000, once: this.once.of("publish", id, publicationId) },
    );
  }

  unpublish(id: string, publicationId: string) {
    return this.call(calls.unpublish, { id, publicationId }, { timeout: 60_000 });
  }

  async removePublication(id: string, publicationId: string): Promise<SocialPostJson | undefined> {
    return (await this.call(calls.removePublication, { id, publicationId })).socialPost;
  }

  /** `revision`: what the reviewer has looked at; what was changed since is refused. */
  async review(
    id: string,
    approvalStatus: ApprovalStatusJson,
    note = "",
    revision?: number,
  ): Promise<SocialPostJson | undefined> {
    return (await this.call(calls.review, { id, approvalStatus, note, revision }, { timeout: 60_000 })).socialPost;
  }

  syncMetrics(id: string) {
    return this.call(calls.syncMetrics, { id }, { timeout: 60_000 });
  }

  getDashboard(range: { from?: string; to?: string }) {
    return this.call(calls.dashboard, range);
  }

  // --- Canva

  sendToCanva(id: string, index: number, title: string) {
    return this.call(calls.sendToCanva, { post_id: id, media_index: index, title }, { timeout: 60_000 });
  }

  syncFromCanva(id: string, index: number) {
    return this.call(calls.syncFromCanva, { post_id: id, media_index: index }, { timeout: 60_000 });
  }

  importFromCanva(id: string, designId: string) {
    return this.call(calls.importFromCanva, { post_id: id, design_id: designId }, { timeout: 90_000 });
  }

  // --- AI

  private asked(
    request: Omit<GenerateRequestJson, "keywords" | "platform"> & { keywords?: string | string[]; platform?: string },
  ): GenerateRequestJson {
    return {
      ...request,
      integrationId: getSelectedAiIntegrationId(),
      platform: (request.platform || "SOCIAL_NETWORK_UNSPECIFIED") as GenerateRequestJson["platform"],
      keywords: splitWords(request.keywords),
    };
  }

  async generateAIPost(request: Parameters<SocialPostService["asked"]>[0]) {
    try {
      return await this.call(calls.generateAiPost, this.asked(request), { timeout: 60_000 });
    } catch (error) {
      console.error("Erro ao gerar post com IA:", error);
      throw error;
    }
  }

  async generateBatchAIPosts(request: Parameters<SocialPostService["asked"]>[0]) {
    try {
      return (await this.call(calls.generateBatchAiPosts, this.asked(request), { timeout: 120_000 })).posts ?? [];
    } catch (error) {
      console.error("Erro ao gerar posts em lote:", error);
      throw error;
    }
  }

  generateAIImage(request: Omit<GenerateImageRequestJson, "integrationId">) {
    return this.call(
      calls.generateAiImage,
      { ...request, integrationId: getSelectedAiIntegrationId() },
      { timeout: 60_000 },
    );
  }

  /** Keeps an AI's picture among the company's files. */
  async uploadAIImage(data: string, contentType = "image/png") {
    const generated = `ai-image-${Date.now()}.${contentType === "image/png" ? "png" : "jpg"}`;
    const payload = data.includes(",") ? data.slice(data.indexOf(",") + 1) : data;
    const file = await new FileManagerService().uploadBase64(payload, {
      fileName: generated,
      contentType,
      pathTable: "social_post_media",
      isPublic: true,
    });
    if (!file.id) throw errorRecord("Upload da imagem falhou — resposta incompleta do FileManager");
    return {
      fileId: file.id,
      url: fileAddress(file) || file.link || "",
      fileName: file.fileName || generated,
      fileSize: Number(file.fileSize ?? 0),
    };
  }

  // --- Words

  getNetworkInfo = getNetworkInfo;
  getCharacterLimit = getCharacterLimit;
  getRemainingCharacters = (content: string, network?: string): number => getCharacterLimit(network) - content.length;
  publishedContentFor = publishedContentFor;
  getPublicationStatusText = (status?: PublicationStatusJson): string => stateOf(status)?.text ?? status ?? "";
  getPublicationStatusColor = (status?: PublicationStatusJson): string => stateOf(status)?.color ?? "var(--text-muted)";
  getPublicationStatusClass = (status?: PublicationStatusJson): Tone => stateOf(status)?.type ?? "default";
  getPublicationBorder = (status?: PublicationStatusJson): string => stateOf(status)?.border ?? "var(--line)";
  getApprovalInfo = (status = ""): { label: string } => ({
    label: approvals[status] ?? approvals.APPROVAL_STATUS_PENDING!,
  });
  formatApprovedAt = (at?: DateValue): string => (at ? formatDatetime(at, "DD/MM/YYYY HH:mm") : "");

  getPostSituation({ publications = [] }: SocialPostJson): Situation {
    const names = publications
      .map(({ status = "" }) => status.replace("PUBLICATION_STATUS_", ""))
      .filter((name) => name !== "CANCELLED" && name !== "UNPUBLISHED");
    const count = (...wanted: string[]) => names.filter((name) => wanted.includes(name)).length;
    const [all, published, failed, publishing, scheduled] = [
      names.length,
      count("PUBLISHED"),
      count("FAILED", "REMOVED"),
      count("PUBLISHING"),
      count("SCHEDULED"),
    ];
    const draft = { key: "draft", label: "Rascunho", ...look("default"), icon: "ri-draft-line" };
    if (!all) return draft;
    if (published === all)
      return { key: "published", label: "Publicado", ...look("success"), icon: "ri-checkbox-circle-line" };
    if (failed === all) return { key: "failed", label: "Falhou", ...look("danger"), icon: "ri-close-circle-line" };
    if (failed)
      return { key: "partial", label: "Parcialmente publicado", ...look("warning"), icon: "ri-error-warning-line" };
    if (publishing) return { key: "publishing", label: "Publicando", ...look("info"), icon: "ri-send-plane-line" };
    if (published && scheduled)
      return { key: "publishing", label: `Publicado em ${published} de ${all}`, ...look("info"), icon: "ri-time-line" };
    return scheduled ? { key: "scheduled", label: "Agendado", ...look("info"), icon: "ri-time-line" } : draft;
  }

  private situationHtml(post: SocialPostJson): string {
    const { label, type } = this.getPostSituation(post);
    return statusBadgeHtml(escapeHtml(label), type);
  }

  buildUtmLink = buildUtmLink;

  override mapRecord(received: AnyRecord): SocialPostJson {
    return { ...this.getModel(), ...received };
  }
}
