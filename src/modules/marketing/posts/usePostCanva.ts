/*
 * Connects the open post's pictures with Canva: picking a design to import, sending a picture
 * there for editing and fetching the edited version back. Media actions go through work, which
 * stores unsaved input first, because Canva calls name a picture by its index in the stored post.
 * An import appends a new media instead. Each path remembers the post's id before waiting and
 * checks it again before writing, since another post may be open by then.
 */
import { ref, toRef } from "vue";
import type { SocialMediaJson } from "#schema/socialpost/socialpost_pb.js";
import { useWork } from "@/core/dialogs/useWork";
import type { CanvaAction, GalleryMedia } from "@/modules/products/shared/gallery";
import type { SocialPostService } from "../shared/SocialPostService";
import type { Notify } from "./usePostPublishing";

interface Host {
  service: SocialPostService;
  notify: Notify;
  /** Stores what was typed; false when it was not stored. */
  settle: () => Promise<boolean>;
  markChanged: () => void;
  /** Asks anew whether the company has a Canva account, and offers to connect one. */
  isConnected: () => Promise<boolean>;
}

interface MediaAction {
  action: CanvaAction;
  currentMedia?: GalleryMedia;
  done: () => void;
}

/** Pictures of the open post that come from Canva, and go back there to be changed. */
export function usePostCanva({ service, notify, settle, markChanged, isConnected }: Host) {
  const canvaPickerVisible = ref(false);
  const importing = useWork("", "notice");
  // Finds the picture by id or url and gives -1 when it is gone. Called anew at each use, because
  // an index kept across a wait could be outdated.
  const findMediaIndex = (wanted?: GalleryMedia) =>
    (service.record.medias ?? []).findIndex((media) => media.id === wanted?.id || media.url === wanted?.url);

  /** False when nothing was opened or changed. */
  async function work({ action, currentMedia }: MediaAction, page: Window | null): Promise<unknown> {
    // Kept from the start, so that change can tell whether the same post is still open after the
    // waits.
    const { id } = service.record;
    // Once an account is connected, this action goes on to open the picker just as import does.
    if (action === "connect" && !(await isConnected())) return false;
    if (action === "connect" || action === "import") {
      if (id) canvaPickerVisible.value = true;
      else notify("Salve o post antes de importar do Canva.", "warning");
      return;
    }
    if (action === "edit" && !id) return notify("Salve o post antes de editar no Canva.", "warning");
    // Fetching back needs the design id that an earlier edit or import left on the picture.
    if (!id || (action === "sync" && !currentMedia?.canvaDesignId)) return;
    // A picture is named by its place in the stored post.
    if (!(await settle())) return false;
    const change = (changes: SocialMediaJson) => {
      // If another post is open or the picture has been removed meanwhile, nothing is written and
      // nothing is marked as changed.
      const media = service.record.id === id ? service.record.medias?.[findMediaIndex(currentMedia)] : undefined;
      if (!media) return;
      Object.assign(media, changes);
      markChanged();
    };
    if (action === "edit") {
      const title = service.record.title || "Social Post";
      const sent = await service.sendToCanva(id, findMediaIndex(currentMedia), title);
      // The design id is what makes a later sync of this picture possible.
      change({ canvaDesignId: sent.design_id });
      // The tab was opened empty at the click and is now sent to the editor; page is null where
      // the browser refused to open one.
      if (sent.edit_url && page) page.location.href = sent.edit_url;
    } else {
      const { url } = await service.syncFromCanva(id, findMediaIndex(currentMedia));
      // The thumbnail changes along with the picture, or the old version would still show in
      // small.
      if (url) change({ url, thumbnailUrl: url });
    }
  }

  async function onMediaCanvaAction(asked: MediaAction) {
    // Browsers let a page open another one only at the click itself.
    const page = asked.action === "edit" && service.record.id ? window.open("", "_blank") : null;
    const failed = (reason: string) => `Erro Canva: ${reason || "erro inesperado"}`;
    // The blank tab is closed again when the run gives a falsy result, and done is called either
    // way.
    if (!(await useWork("", "notice").run(() => work(asked, page), { failed }))) page?.close();
    asked.done();
  }

  async function onCanvaDesignImport(designId: string) {
    const { id } = service.record;
    if (!designId) return;
    // The import is made for a stored post, so one without an id must be saved first.
    if (!id) return notify("Salve o post antes de importar do Canva.", "warning");
    const take = async () => {
      const answer = await service.importFromCanva(id, designId);
      if (!answer.url) return notify("Não foi possível importar o design do Canva.", "error");
      // By now the design has been imported, so the notice says where it is rather than calling it
      // lost.
      if (service.record.id !== id)
        return notify("O design está nos arquivos da empresa: outro post está aberto agora.", "warning");
      // Read after the wait, so pictures added meanwhile are kept. With three present, the new one
      // gets position 4.
      const medias = service.record.medias ?? [];
      service.record.medias = [
        ...medias,
        {
          ...service.getMediaModel(),
          id: answer.id,
          fileId: answer.file_id ?? "",
          type: "MEDIA_TYPE_IMAGE",
          url: answer.url,
          thumbnailUrl: answer.url,
          fileName: `${answer.title || "canva-design"}.png`,
          mediaOrigin: "canva_import",
          canvaDesignId: answer.design_id || designId,
          position: medias.length + 1,
        },
      ];
      // The picture is so far only in the open record, so the change has to be reported.
      markChanged();
      // Reached only on success; after a warning or an error the picker stays open for another
      // choice.
      canvaPickerVisible.value = false;
      notify("Design importado do Canva.", "success");
    };
    await importing.run(take, { failed: (reason) => `Erro ao importar do Canva: ${reason || "erro inesperado"}` });
  }

  return {
    canvaPickerVisible,
    isImportingDesign: toRef(importing, "isBusy"),
    onMediaCanvaAction,
    onCanvaDesignImport,
  };
}
