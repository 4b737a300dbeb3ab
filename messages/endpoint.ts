import type { AnswerOf, DataOf, Payload } from './define.ts'
import type { ToMain, ToWindow, WindowQuestions } from './index.ts'

/**
 * The interface page's line to the main process. The engine layer puts it into the page before the page's first
 * script runs, together with the start record; `ui/util/ipc.ts` hands it on.
 */
export interface WindowEndpoint {
  /** Sends a message whose answer nobody waits for. */
  send<Name extends keyof ToMain>(name: Name, ...data: Payload<DataOf<ToMain[Name]>>): void
  /** Sends a message and gives its answer; fails with the handler's error. */
  invoke<Name extends keyof ToMain>(
    name: Name,
    ...data: Payload<DataOf<ToMain[Name]>>
  ): Promise<AnswerOf<ToMain[Name]>>
  /** Listens to a message of the main process; the result stops listening. */
  on<Name extends keyof ToWindow>(name: Name, listener: (data: ToWindow[Name]) => void): () => void
  /** Answers a question of the main process (one handler for each name). */
  handle<Name extends keyof WindowQuestions>(
    name: Name,
    handler: (
      data: WindowQuestions[Name]['data'],
    ) => WindowQuestions[Name]['answer'] | Promise<WindowQuestions[Name]['answer']>,
  ): void
}
