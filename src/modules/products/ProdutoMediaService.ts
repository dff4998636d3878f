import { ProdutoService as calls } from "#schema/produto/service_calls.js";
import type { ProdutoJson, ProdutoMediaJson } from "#schema/produto/produto_pb.js";
import { type AnyService, BaseService } from "@/core/services/BaseService";

/** With what a picture shows while it is being uploaded; none of it is sent. */
interface MediaEntry extends ProdutoMediaJson {
  thumbnailUrl?: string;
  mediaOrigin?: string;
  uploadFile?: File;
  uploadPreviewUrl?: string;
}

const sent = ({
  url,
  fileId,
  mediaType,
  displayName,
  fileExtension,
  attributeKey,
  attributeValue,
}: MediaEntry): ProdutoMediaJson => ({
  url: url || "",
  fileId: fileId || "",
  mediaType: mediaType || (0 as never),
  displayName: displayName || "",
  fileExtension: fileExtension || "",
  attributeKey: attributeKey || "",
  attributeValue: attributeValue || "",
});

/** Photos and videos of the product that its parent edits. Each change is stored at once. */
export class ProdutoMediaService extends BaseService<MediaEntry> {
  constructor(parent: AnyService) {
    super({ parent, parentField: "media" });
    this.findGridColumns = [
      { name: "createdAt", caption: "Data/Hora Criação", type: "datetime" },
      { name: "updatedAt", caption: "Última Alteração", type: "datetime" },
    ];
    this.setRecord();
  }

  override getModel(): MediaEntry {
    const texts = {
      id: "",
      url: "",
      fileId: "",
      displayName: "",
      fileExtension: "",
      attributeKey: "",
      attributeValue: "",
    };
    return { ...texts, createdAt: null, updatedAt: null, mediaType: 0 } as unknown as MediaEntry;
  }

  private get produtoId(): string {
    return (this.parent!.record as ProdutoJson).id ?? "";
  }

  /** Only the media come from the answer: what is typed in the product's form stays. */
  private async store(text: string, work: Promise<{ produto?: ProdutoJson }>): Promise<{ record: ProdutoJson }> {
    const { id } = this.parent!.record as ProdutoJson;
    try {
      const { produto = {} } = await work;
      const { record, oldRecord } = this.parent as { record: ProdutoJson; oldRecord: ProdutoJson };
      // Another product may be open by now.
      if (record.id === id) {
        const { media = [], primaryMedia } = produto;
        Object.assign(record, { media, primaryMedia });
        Object.assign(oldRecord, structuredClone({ media, primaryMedia }));
        this.list = media;
      }
      return { record: produto };
    } catch (failure) {
      console.error(text, failure);
      throw failure;
    }
  }

  override crudCreate() {
    const { produtoId } = this;
    return this.store("Erro ao criar mídia:", this.call(calls.addMedia, { produtoId, media: sent(this.record) }));
  }

  override crudUpdate() {
    const { produtoId, record } = this;
    return this.store(
      "Erro ao atualizar mídia:",
      this.call(calls.updateMedia, { produtoId, mediaId: record.id, media: sent(record) }),
    );
  }

  override async crudDelete() {
    const { produtoId, record } = this;
    return this.store(
      "Erro ao excluir mídia:",
      this.call(calls.deleteMedia, { produtoId, mediaId: record.id }),
    ) as never;
  }
}
