/*
 * Draws a picture from the open post's text and keeps the two settings for it, the style and
 * whether text may appear in the image. A menu choice changes a setting, the menu is computed anew
 * from both, and the next request sends them. The drawn image is uploaded first and then handed to
 * the caller's applyImage.
 */
import { computed, ref } from "vue";
import { useWork } from "@/core/dialogs/useWork";
import { getErrorMessage } from "@/core/services/errors";
import { withAi } from "@/modules/ai/shared/aiErrors";
import type { GeneratedImage } from "@/modules/products/shared/gallery";
import type { SocialPostService } from "../shared/SocialPostService";
import { aiMenu } from "./aiBrief";
import type { Notify } from "./usePostPublishing";

/** Has an AI draw a picture for the open post, in the chosen style. */
export function useAiPictures(service: SocialPostService, notify: Notify) {
  const aiWithTextInImage = ref(false);
  const aiImageStyle = ref("");
  const aiMenuItems = computed(() => aiMenu(aiWithTextInImage.value, aiImageStyle.value));

  async function onMediaAiGenerate({
    applyImage,
    done,
  }: {
    applyImage: (image: GeneratedImage) => Promise<void>;
    done: () => void;
  }) {
    // Read before anything is awaited, so the request describes the post that was open when it was
    // asked for.
    const { content = "", hashtags = [], language } = service.record;
    const draw = async () => {
      if (!content.trim()) return notify("Escreva o conteúdo do post antes de gerar imagem.", "warning");
      const { imageBase64, imageMimeType } = await service.generateAIImage({
        content: content.trim(),
        imageStyle: aiImageStyle.value,
        hashtags: hashtags.join(", "),
        language: language || "pt-BR",
        withText: aiWithTextInImage.value,
      });
      if (!imageBase64) return notify("A IA não retornou imagem.", "warning");
      // applyImage needs the stored file, not the raw base64, so the upload comes first. The
      // success notice waits for both.
      await applyImage(await service.uploadAIImage(imageBase64, imageMimeType || "image/png"));
      notify("Imagem gerada com IA.", "success");
    };
    await useWork("", "notice").run(() => withAi(draw, (error) => getErrorMessage(error)), {
      failed: (reason) => `Erro ao gerar imagem: ${reason || "erro inesperado"}`,
    });
    // The early returns above leave only draw, so the caller is told to finish after a warning
    // too.
    done();
  }

  function chooseAiOption(id: string) {
    // An unknown id changes nothing, and an item changes only the setting whose key it carries.
    const item = aiMenuItems.value.find((one) => one.id === id);
    if (item && "textMode" in item) aiWithTextInImage.value = item.textMode === true;
    if (item && "styleValue" in item) aiImageStyle.value = item.styleValue;
  }

  return { aiMenuItems, onMediaAiGenerate, chooseAiOption };
}
