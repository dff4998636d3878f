/*
 * Holds the state of a dialog in which a user asks an AI for a report layout and then saves it. A
 * request is built from the current layout, the trimmed instruction, an optional image and
 * invented sample data; its answer goes into `pending` and becomes the base of the next request.
 * Saving needs such a pending layout and clears it once the service has stored it. Picking,
 * generating and saving each run through a helper of their own, which gets the text for failures.
 */
import { computed, ref, shallowRef, toRef } from "vue";
import type { EditLayoutWithAiResponseJson, FrameworkTypeJson, ReportJson } from "#schema/report/report_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { getBase64 } from "@/core/format/files";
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
  // The declared type is checked first, so other files are never decoded. Decoding then proves
  // that the content really is a picture, and the bitmap is closed at once to free its memory.
  const isImage =
    IMAGES.includes(file.type) &&
    (await createImageBitmap(file).then(
      (picture) => (picture.close(), true),
      () => false,
    ));
  return isImage ? { imagem: await getBase64(file), mimeType: file.type } : { imagem: "", mimeType: "" };
}

interface AiLayoutOptions {
  report: () => ReportJson;
  data: () => string;
  /** What was changed by hand since, and is not saved. */
  designed?: () => string;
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
  designed = () => "",
  integrationId = () => "",
  saved,
  service = new ReportService(),
  reader = readImage,
}: AiLayoutOptions) {
  // Read once at setup: a report that changes later does not move this choice, whereas `current`
  // and `save` call `report()` again.
  const framework = ref<FrameworkTypeJson>(report().framework || "FRAMEWORK_TYPE_BLOCKS");
  const instruction = ref("");
  const image = shallowRef<ReadImage & { name: string }>();
  const pending = shallowRef<EditLayoutWithAiResponseJson>();
  const picture = useLoad("Layout com IA");
  const generating = useWork("Layout com IA");
  const saving = useWork("Layout com IA");
  const isOpen = ref(false);
  // With an answer pending, the next request refines that answer; without one it starts from the
  // report itself.
  const current = computed(() => pending.value ?? report());

  const failed = "Não foi possível concluir o pedido.";

  async function pickImage(input: HTMLInputElement): Promise<void> {
    const file = input.files?.[0];
    // Emptied, so that the same file can be chosen again.
    input.value = "";
    if (!file) return;
    const read = () => reader(file);
    await picture.run(
      read,
      (found) => {
        // Thrown before the assignment, so an image picked earlier stays when the new file is
        // refused.
        if (!found.imagem) throw new Error("Envie uma imagem (JPEG, PNG ou WebP).");
        image.value = { ...found, name: file.name };
      },
      { failed },
    );
  }

  async function generate(): Promise<void> {
    const ask = async () => {
      // Changes by hand win over the template of `current`, but just while the technology stays
      // the same. With a BLOCKS layout and HTML chosen, the template is "" even if something was
      // designed.
      pending.value = await service.editLayoutWithAi({
        // A layout in another technology starts from nothing.
        template: current.value.framework === framework.value ? designed() || (current.value.template ?? "") : "",
        framework: framework.value,
        instruction: instruction.value.trim(),
        ...(image.value && { image: image.value.imagem, mimeType: image.value.mimeType }),
        data: JSON.stringify(inventData(parseData(data()))),
        aiIntegrationId: integrationId(),
      });
      // Reached after a successful answer alone: a failed request throws above, and the user can
      // try again with the same input.
      instruction.value = "";
      image.value = undefined;
    };
    await generating.run(ask, { failed });
  }

  async function save(): Promise<void> {
    const layout = pending.value;
    if (!layout) return;
    const store = async () => {
      // The spread of `own` keeps the report's other fields. For a system model "Recibo", the
      // entry becomes "Recibo (cópia)" and is not marked as default.
      const own = report();
      const isModel = own.padraoSistema === true;
      const { template, framework: used } = layout;
      const stored = await service.saveLayout(own.id!, {
        ...own,
        template,
        framework: used,
        ...(isModel && { descricao: `${own.descricao} (cópia)`, padrao: false }),
      });
      // Cleared after the service has stored the layout, so a failed save leaves it pending and
      // can be repeated.
      pending.value = undefined;
      isOpen.value = false;
      // The caller gets the report as the service returned it, whose id can differ from the one
      // sent when a copy was made.
      saved(stored);
      const message = isModel ? `Layout salvo como "${stored.descricao}".` : "Layout salvo.";
      $showMessage({ title: "Layout com IA", type: "success", message });
    };
    await saving.run(store, { failed });
  }

  return {
    framework,
    instruction,
    image,
    pending,
    isGenerating: toRef(generating, "isBusy"),
    isSaving: toRef(saving, "isBusy"),
    isOpen,
    pickImage,
    generate,
    save,
  };
}
