import type { AgentEvent } from './agent/agent-session.ts';
import type { SessionEvent, SessionSnapshot } from './types.ts';

type WithoutAddress<Event> = Event extends SessionEvent ? Omit<Event, 'sessionRef' | 'timestamp'> : never;

/** An event before it is said of which thread it tells, and when. */
export type ThreadEvent = WithoutAddress<SessionEvent>;

/** What those who listen to a thread hear of its agent; nothing when that is no news for them. */
export function toThreadEvent(event: AgentEvent, snapshot: () => SessionSnapshot): ThreadEvent | undefined {
  switch (event.type) {
    case 'text':
      return { type: 'assistantDelta', text: event.text };
    case 'textReplaced':
      return { type: 'assistantReplaced', text: event.text };
    case 'toolStarted':
      return { type: 'toolStarted', callId: event.call.id, toolName: event.call.name, input: event.input };
    case 'toolUpdated': {
      const { call, type: _type, ...update } = event;
      return { type: 'toolUpdated', callId: call.id, ...update };
    }
    case 'toolFinished': {
      const { callId, isError, output } = event.result;
      return { type: 'toolFinished', callId, success: !isError, output };
    }
    case 'hostUi':
      return { type: 'hostUiRequest', request: event.request };
    case 'issue':
      return { type: 'extensionCompatibilityIssue', issue: event.issue };
    case 'configChanged':
      return { type: 'sessionUpdated', snapshot: snapshot() };
    case 'messageEnd':
      return undefined;
  }
}
