import { computed, inject, ref } from "vue";
import { useWork } from "@/core/dialogs/useWork";
import { fileAddress, FileManagerService } from "@/core/files/FileManagerService";
import { getBase64 } from "@/core/format/files";
import { useHoldingUp } from "../form/arriving";
import { isImage, NO_IMAGE } from "./imageFile";
import { useLocalPreview } from "./useLocalPreview";

interface StoredFile {
  id?: string;
  link?: string;
}

/** What the picker of external media reports. */
interface MediaChoice {
  mode?: "reference" | "import";
  item?: { url?: string };
  file?: StoredFile;
}

interface Owner {
  pathTable?: string;
  isPublic?: boolean;
}

/** One image of a record, stored in the file manager. The value only ever becomes a complete address. */
export function useSingleImage(owner: Owner, value: () => string, publish: (address: string) => void) {
  const service = new FileManagerService();
  const { preview, show, release } = useLocalPreview();
  const work = useWork("", "inPlace");
  const isPickerOpen = ref(false);

  const holdUp = useHoldingUp();
  // Nobody has to press "Editar" first: without it, the record would show the new picture and offer no "Salvar".
  const startEditing = inject<() => unknown>("startEditing", () => {});
  function change(address: string) {
    startEditing();
    publish(address);
  }

  const place = () => ({ pathTable: owner.pathTable, isPublic: owner.isPublic });

  async function upload(file?: File | null) {
    if (!isImage(file)) {
      work.failure = NO_IMAGE;
      return;
    }
    const before = value();
    const store = async () => {
      show(file);
      const content = await getBase64(file);
      const stored = await service.uploadBase64(content, { fileName: file.name, contentType: file.type, ...place() });
      const address = fileAddress(stored);
      if (!address) throw new Error("Resposta do FileManager sem link.");
      // Ignore the answer if another record is shown by now.
      if (value() === before) publish(address);
    };
    if (work.isBusy) return;
    if (startEditing() === false) {
      work.failure = "Você não tem permissão para alterar este registro.";
      return;
    }
    const sending = work.run(store, { failed: "Falha ao enviar a imagem.", lost: release });
    holdUp(sending);
    await sending;
  }

  async function register(url: string): Promise<string> {
    try {
      const { link } = await service.registerExternalUrl({ url, ...place() });
      return link || url;
    } catch {
      // Storing failed: use the picture's outside address.
      return url;
    }
  }

  async function choose({ mode = "reference", item, file }: MediaChoice) {
    const isImported = mode === "import" && file;
    const url = item?.url ?? "";
    const address = isImported ? fileAddress(file) : url && (await register(url));
    if (!address) return;
    release();
    change(address);
    isPickerOpen.value = false;
  }

  function remove() {
    work.failure = "";
    release();
    change("");
  }

  const busy = computed(() => work.isBusy);
  const failure = computed(() => work.failure);
  return { preview, busy, failure, isPickerOpen, upload, choose, remove, release };
}
