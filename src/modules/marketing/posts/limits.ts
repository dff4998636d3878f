/*
 * Compares the open post with the limits of one network and returns a fault for each limit that is
 * exceeded, media before text. The service supplies the post, the label, the text as it would be
 * published and the character limit, while the media limit comes from the shared network helpers.
 * An empty list means that neither limit is exceeded.
 */
import type { PublicationJson } from "#schema/socialpost/socialpost_pb.js";
import { getMediaLimit } from "../shared/networks";
import type { SocialPostService } from "../shared/SocialPostService";

interface LimitFault {
  title: string;
  text: string;
  /** The text for a list of several networks' faults. */
  line: string;
}

/** What the open post has too much of for a network: pictures, or text. */
export function limitFaults(service: SocialPostService, publication: PublicationJson): LimitFault[] {
  const { record } = service;
  const label = service.getNetworkInfo(publication.network).text;
  const [medias, mostMedias] = [record.medias?.length ?? 0, getMediaLimit(publication.network)];
  // The text is built for this very publication and includes hashtags, so it can be longer than
  // the content field.
  const signs = service.publishedContentFor(record, publication).length;
  const mostSigns = service.getCharacterLimit(publication.network);
  const faults: LimitFault[] = [];
  // Exactly at the limit still passes: 10 pictures are fine for Instagram, 11 give a fault.
  if (medias > mostMedias)
    faults.push({
      title: `Limite de mídias do ${label}`,
      text: `O ${label} aceita no máximo ${mostMedias === 1 ? "1 imagem" : `${mostMedias} imagens`} por post, mas este post tem ${medias}. Remova mídias ou tire o ${label} da distribuição para publicar.`,
      line: `${label}: ${medias} mídias, o limite é ${mostMedias}`,
    });
  if (signs > mostSigns)
    faults.push({
      title: `Limite de caracteres do ${label}`,
      text: `O texto tem ${signs} caracteres já contando as hashtags, e o ${label} aceita no máximo ${mostSigns}. Reduza o texto ou tire o ${label} da distribuição para publicar.`,
      line: `${label}: ${signs} caracteres, o limite é ${mostSigns}`,
    });
  return faults;
}
