/*
 * Edits the pictures of a service inside its parent's record. Creating, updating and deleting
 * change ecommerce.media in memory, bring primaryMedia along as a separate copy, and end by
 * telling the parent that its record changed. Nothing is sent to a server here, so a change lasts
 * only once the parent is stored.
 */
import type { ProdutoMediaJson } from "#schema/produto/produto_pb.js";
import type { EcommerceJson, ServicoJson } from "#schema/servico/servico_pb.js";
import { type AnyService, BaseService } from "@/core/services/BaseService";
import { newUuid } from "@/core/services/records";
import { newEcommerce } from "./record";

/**
 * Leaves out id and createdAt, so spreading the result over an existing picture keeps both.
 */
const written = ({ mediaType, url, fileId, displayName, fileExtension }: ProdutoMediaJson): ProdutoMediaJson => ({
  mediaType: mediaType || "IMAGE",
  url: url || "",
  fileId: fileId || "",
  displayName: displayName || "",
  fileExtension: fileExtension || "",
  updatedAt: new Date().toISOString(),
});

/** Pictures of the service that its parent edits. They live in its record and are stored with it. */
export class ServicoMediaService extends BaseService<ProdutoMediaJson> {
  constructor(parent: AnyService) {
    super({ parent, parentField: "media" });
    this.setRecord();
  }

  override getModel(): ProdutoMediaJson {
    const texts = { id: "", url: "", fileId: "", displayName: "", fileExtension: "" };
    return { ...texts, createdAt: null, updatedAt: null, mediaType: "IMAGE" } as unknown as ProdutoMediaJson;
  }

  private get servico(): ServicoJson {
    return this.parent!.record as ServicoJson;
  }

  ensureEcommerce(): EcommerceJson {
    // A new block is attached to the record itself, so what is pushed into it later is stored with
    // the service.
    const block = (this.servico.ecommerce ??= newEcommerce());
    if (!Array.isArray(block.media)) block.media = [];
    return block;
  }

  private done() {
    this.parent!.dispatch("onRecordChange", this.servico);
    // Callers get the whole service back as the record, not the picture.
    return { record: this.servico as never };
  }

  override async crudCreate() {
    const block = this.ensureEcommerce();
    const item = { id: newUuid(), createdAt: new Date().toISOString(), ...written(this.record) };
    block.media!.push(item);
    // The first picture becomes the primary one, as does a later one while the primary has no url.
    if (block.media!.length === 1 || !block.primaryMedia?.url) block.primaryMedia = { ...item };
    return this.done();
  }

  override async crudUpdate() {
    const block = this.ensureEcommerce();
    const index = block.media!.findIndex(({ id }) => id === this.record.id);
    // An id that is not in the list changes nothing, yet the parent is still notified.
    if (index >= 0) {
      const item = { ...block.media![index], ...written(this.record) };
      block.media![index] = item;
      if (index === 0) block.primaryMedia = { ...item };
    }
    return this.done();
  }

  override async crudDelete() {
    // Read without ensureEcommerce, so deleting never adds an empty block to the service.
    const block = this.servico.ecommerce;
    if (Array.isArray(block?.media)) {
      block.media = block.media.filter(({ id }) => id !== this.record.id);
      const [first] = block.media;
      // The first picture left becomes primary: deleting A from A, B promotes B, and deleting the
      // last one leaves null.
      block.primaryMedia = (first ? { ...first } : null) as EcommerceJson["primaryMedia"];
    }
    return this.done();
  }
}
