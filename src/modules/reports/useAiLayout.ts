import { computed, ref, shallowRef } from "vue";
import type { EditLayoutWithAiResponseJson, FrameworkTypeJson, ReportJson } from "#schema/report/report_pb.js";
import { $alert, $showMessage } from "@/core/dialogs";
import { getBase64 } from "@/core/format/files";
import { getErrorMessage } from "@/core/services/errors";
import { inventData } from "./aiSample";
import { parseData } from "./shared/print";
import { ReportService } from "./shared/ReportService";

interface ReadImage {
  imagem: string;
  mimeType: string;
}

const IMAGES = ["image/jpeg", "image/png", "image/webp"];

/** The content of a picture; empty for any other file. */
async function readImage(file: File): Promise<ReadImage> {
  const isImage =
    IMAGES.includes(file.type) &&
    (await createImageBitmap(file).then(
      (picture) => (picture.close(), true),
      () => false,
    ));
  return isImage ? { imagem: await getBase64(file), mimeType: file.type } : { imagem: "", mimeType: "" };
}

export interface AiLayoutOptions {
  report: () => ReportJson;
  data: () => string;
  /** The chosen AI connection; empty: the default one. */
  integrationId?: () => string;
  saved: (report: ReportJson) => void;
  service?: ReportService;
  reader?: typeof readImage;
}

/** Asks an AI for a layout, which stays pending until the user saves it. */
export function useAiLayout({
  report,
  data,
  integrationId = () => "",
  saved,
  service = new ReportService(),
  reader = readImage,
}: AiLayoutOptions) {
  const framework = ref<FrameworkTypeJson>(report().framework || "FRAMEWORK_TYPE_BLOCKS");
  const instruction = ref("");
  const image = shallowRef<ReadImage & { name: string }>();
  const pending = shallowRef<EditLayoutWithAiResponseJson>();
  const isGenerating = ref(false);
  const isSaving = ref(false);
  const isOpen = ref(false);
  const current = computed(() => pending.value ?? report());

  const fail = (error: unknown) =>
    void $alert({
      title: "Layout com IA",
      text: getErrorMessage(error, "Não foi possível concluir o pedido."),
      icon: "error",
    });

  async function pickImage(input: HTMLInputElement): Promise<void> {
    const file = input.files?.[0];
    // The same file can be chosen again.
    input.value = "";
    if (!file) return;
    try {
      const read = await reader(file);
      if (!read.imagem) throw new Error("Envie uma imagem (JPEG, PNG ou WebP).");
      image.value = { ...read, name: file.name };
    } catch (error) {
      fail(error);
    }
  }

  async function generate(): Promise<void> {
    if (isGenerating.value) return;
    isGenerating.value = true;
    try {
      pending.value = await service.editLayoutWithAi({
        // A layout in another technology starts from nothing.
        template: current.value.framework === framework.value ? (current.value.template ?? "") : "",
        framework: framework.value,
        instruction: instruction.value.trim(),
        ...(image.value && { image: image.value.imagem, mimeType: image.value.mimeType }),
        data: JSON.stringify(inventData(parseData(data()))),
        aiIntegrationId: integrationId(),
      });
      instruction.value = "";
      image.value = undefined;
    } catch (error) {
      fail(error);
    } finally {
      isGenerating.value = false;
    }
  }

  async function save(): Promise<void> {
    const layout = pending.value;
    if (!layout || isSaving.value) return;
    isSaving.value = true;
    try {
      const own = report();
      const isModel = own.padraoSistema === true;
      const { template, framework: used } = layout;
      const stored = await service.saveLayout(own.id!, {
        ...own,
        template,
        framework: used,
        ...(isModel && { descricao: `${own.descricao} (cópia)`, padrao: false }),
      });
      pending.value = undefined;
      isOpen.value = false;
      saved(stored);
      const message = isModel ? `Layout salvo como "${stored.descricao}".` : "Layout salvo.";
      $showMessage({ title: "Layout com IA", type: "success", message });
    } catch (error) {
      fail(error);
    } finally {
      isSaving.value = false;
    }
  }

  return { framework, instruction, image, pending, isGenerating, isSaving, isOpen, pickImage, generate, save };
}
