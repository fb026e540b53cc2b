/*
 * Delivers a child's first prompt and decides whether a run came of it. Session events and the end
 * of the submission both lead to one check, which reads the store's error, record and transcript
 * for that child. The first outcome settles the promise and takes down the timers and the
 * subscription. The same reading is also offered as a direct check that does not wait.
 */
import type { OrchestrationChild } from '../../common/orchestration.ts';
import { sessionKey } from '../../common/state.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { isResponse } from '../store/child-threads/child-projection.ts';
import { childSessionOf } from '../store/child-threads/child-records.ts';
import { sendThreadMessage } from './send-message.ts';
import type { InitialPromptDeliveryStatus } from '../store/child-threads/thread-tool-details.ts';
import { subscribeToSessionEvents } from '../store/publishing.ts';

const CHILD_START_TIMEOUT_MS = 10_000;
/** A run that fails this soon has not really started. */
const CHILD_RUNNING_FAILURE_GRACE_MS = 1_000;

/** Sends a new child its first prompt, and answers when a run has come of it. */
export function launchInitialChildPrompt(
  store: DesktopAppStore,
  child: OrchestrationChild,
): Promise<InitialPromptDeliveryStatus> {
  const session = childSessionOf(child);
  const key = sessionKey(session);
  return new Promise((resolve, reject) => {
    let isSettled = false;
    let grace: NodeJS.Timeout | undefined;
    // This uses timeout and unsubscribe, which are declared further down, so it must not run
    // before both have their values.
    const settle = (finish: () => void) => {
      isSettled = true;
      clearTimeout(timeout);
      clearTimeout(grace);
      unsubscribe();
      finish();
    };
    const succeed = (status: InitialPromptDeliveryStatus) => settle(() => resolve(status));
    const fail = (error: unknown) => settle(() => reject(error));

    const timeout = setTimeout(() => {
      fail(new Error('The child conversation did not begin in time. Start it again.'));
    }, CHILD_START_TIMEOUT_MS);

    const check = () => {
      if (isSettled) return;
      try {
        const status = initialPromptDeliveryStatus(store, child);
        // An answer settles at once, while a mere run must last another 1,000 ms. If it is seen
        // running at 200 ms, success comes at about 1,200 ms unless a failure arrives first. Later
        // checks keep the first timer, so more events do not prolong the wait.
        if (status === 'responded') succeed(status);
        else if (status) grace ??= setTimeout(() => succeed(status), CHILD_RUNNING_FAILURE_GRACE_MS);
      } catch (error) {
        fail(error);
      }
    };

    // Subscribed before the prompt is sent, so that the events of a very quick run are not missed.
    const unsubscribe = subscribeToSessionEvents(store, (event) => {
      if (sessionKey(event.sessionRef) !== key) return;
      if (event.type === 'runFailed') fail(startFailure(event.error.message));
      else if (event.type === 'sessionClosed' && event.reason === 'failed') fail(startFailure(sessionClosedText));
      else check();
    });

    const submit = async () => {
      await sendThreadMessage(store, session, child.goal, true);
      // A quick child may have finished while what it did still waits to be applied.
      await store.sessionEventQueues.settled(key);
    };
    submit().then(
      () => {
        check();
        // A running grace timer means that a run was seen, so the decision is left to it. With
        // neither a timer nor an outcome, nothing came of the prompt.
        if (!isSettled && !grace) {
          fail(new Error('The child conversation did not begin to work. Start it again.'));
        }
      },
      (error: unknown) => {
        // The session's recorded error, put into the words of a failed start, says more.
        check();
        // If the check has already settled the promise, this second rejection changes nothing.
        fail(error);
      },
    );
  });
}

const sessionClosedText = 'the child session closed.';

function startFailure(reason: string): Error {
  return new Error(`The child conversation could not be started: ${reason}`);
}

/** What the first prompt has led to so far. Fails when the child's session did. */
function initialPromptDeliveryStatus(
  store: DesktopAppStore,
  child: OrchestrationChild,
): InitialPromptDeliveryStatus | undefined {
  const session = childSessionOf(child);
  const key = sessionKey(session);
  // Failures are looked at before the transcript, so a child that answered and then failed still
  // counts as failed.
  const error = store.sessions.at(key).error;
  if (error) throw startFailure(error.message);
  const record = store.findSessionRecord(session);
  if (record?.status === 'failed') throw startFailure(record.preview || 'the child session failed.');

  const transcript = store.sessions.at(key).transcript;
  // The prompt is found by its exact text, and only what follows it counts as a response. Until it
  // is in the transcript, even a running session gives undefined.
  const prompt = transcript.findIndex(
    (item) => item.kind === 'message' && item.role === 'user' && item.text === child.goal,
  );
  if (prompt < 0) return undefined;
  if (transcript.slice(prompt + 1).some(isResponse)) return 'responded';
  return record?.status === 'running' ? 'running' : undefined;
}

export function requireInitialPromptRun(
  store: DesktopAppStore,
  child: OrchestrationChild,
): InitialPromptDeliveryStatus {
  // One look at the present state, without waiting: undefined becomes an error, and a recorded
  // failure is thrown on as it is.
  const status = initialPromptDeliveryStatus(store, child);
  if (status) return status;
  throw new Error('The child conversation did not begin to work. Start it again.');
}
