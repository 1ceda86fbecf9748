import type { Attachment } from "@mivo/shared/records/attachment";
import type { ArrivingFile } from "@mivo/shared/records/draft";
import { attachmentKey } from "../../stores/draft";
import type { Upload } from "./upload-queue";

/** What is attached and what is on its way in the order in which it was chosen, so that nothing moves when it arrives. */
export function inChosenOrder(
  items: readonly Attachment[],
  uploads: readonly Upload[],
  arriving: readonly Pick<ArrivingFile, "id" | "before">[],
): readonly (Attachment | Upload)[] {
  const keys = new Set<string | undefined>(items.map(attachmentKey));
  const nextOf = new Map(arriving.map(({ id, before }) => [id, before]));
  const turnOf = new Map(arriving.map(({ id }, turn) => [id, turn]));
  const turn = ({ id }: Upload) => turnOf.get(id) ?? arriving.length;
  const underway = uploads.toSorted((one, other) => turn(one) - turn(other));
  const before = (key: string) => underway.filter(({ id }) => nextOf.get(id) === key);
  return [
    ...items.flatMap((item) => [...before(attachmentKey(item)), item]),
    ...underway.filter(({ id }) => !keys.has(nextOf.get(id))),
  ];
}
