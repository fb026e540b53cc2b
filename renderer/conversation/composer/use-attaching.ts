import { useRef, useState } from 'react';
import type { ComposerAttachment } from '../../../common/composer.ts';
import { reportRequest } from '../../ui/app-state.tsx';
import { useI18n } from '../../ui/i18n.tsx';
import { type AttachableFile, describeLeftOut, readComposerAttachmentFromFile } from './attachments.ts';

/** A file that was given to a composer and isn't attached yet. */
export interface WaitingFile {
  id: string;
  name: string;
  /** Which composer it was given to. */
  place: string;
}

/**
 * Makes files ready one after the other, however many were dropped at once, and attaches each as soon as it is ready: in
 * the order in which they came, and where they were given, whatever is shown by then.
 */
export function useAttaching() {
  const { t } = useI18n();
  const [waiting, setWaiting] = useState<readonly WaitingFile[]>([]);
  const left = useRef(waiting);
  const earlier = useRef(Promise.resolve());
  const change = (files: readonly WaitingFile[]) => {
    left.current = files;
    setWaiting(files);
  };
  const cancel = (id: string) => change(left.current.filter((file) => file.id !== id));
  const isWanted = (id: string) => left.current.some((file) => file.id === id);

  return {
    waiting,
    cancel,
    /** Until everything that was given to this composer is attached. */
    async settled(place: string) {
      while (left.current.some((file) => file.place === place)) await earlier.current;
    },
    /** For words that go along to another composer: so do the files that were given with them. */
    move(from: string, to: string) {
      change(left.current.map((file) => (file.place === from ? { ...file, place: to } : file)));
    },
    /** Answers what the user has to know of those that can't be attached. */
    async attach(
      files: readonly AttachableFile[],
      place: string,
      take: (attachment: ComposerAttachment, place: string) => unknown,
    ): Promise<string | undefined> {
      const given = files.map((file) => ({ id: crypto.randomUUID(), name: file.name, place, file }));
      change([...left.current, ...given.map(({ file: _file, ...shown }) => shown)]);
      const leftOut: AttachableFile[] = [];
      const work = earlier.current.then(async () => {
        for (const { id, file } of given) {
          if (!isWanted(id)) continue;
          try {
            const attachment = await readComposerAttachmentFromFile(file);
            const wanted = left.current.find((one) => one.id === id);
            if (!wanted) continue;
            if (attachment) await take(attachment, wanted.place);
            else leftOut.push(file);
          } catch (error) {
            // The others go on, and so does the message that waits for them all.
            reportRequest(error);
            leftOut.push(file);
          } finally {
            cancel(id);
          }
        }
      });
      earlier.current = work;
      await work;
      return describeLeftOut(leftOut, t);
    },
  };
}
