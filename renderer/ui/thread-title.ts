import { NEW_THREAD_PLACEHOLDER_TITLE } from '../../common/transcript.ts';
import type { Translate } from './i18n.tsx';

/** A thread without a title of its own has the program's, which is shown in the reader's language. */
export const threadTitle = (title: string, t: Translate): string =>
  title === NEW_THREAD_PLACEHOLDER_TITLE ? t('New conversation') : title;
