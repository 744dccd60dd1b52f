/** The life of a screen or a part of one: what it starts is handed to `own`, and late answers ask `live`. */
export interface Scope {
  own(cleanup: () => void): void
  live(): boolean
}

export function createScope(): Scope & { end(): void } {
  const cleanups: (() => void)[] = []
  let live = true
  return {
    own: (cleanup) => void (live ? cleanups.push(cleanup) : cleanup()),
    live: () => live,
    end() {
      live = false
      for (const cleanup of cleanups.splice(0)) cleanup()
    },
  }
}

/** For what is drawn or asked again and again: each call ends the turn before, and the last ends with its parent. */
export function inTurns<Parent extends Scope>(parent: Parent): () => Parent {
  let turn = createScope()
  parent.own(() => turn.end())
  return () => {
    turn.end()
    turn = createScope()
    if (!parent.live()) turn.end()
    return { ...parent, own: turn.own, live: turn.live }
  }
}

export interface Timer {
  /** Takes the place of what was waiting. */
  set(ms: number, task: () => void): void
  clear(): void
}

export function createTimer(scope: Scope): Timer {
  let waiting: ReturnType<typeof setTimeout> | undefined
  const clear = () => clearTimeout(waiting)
  scope.own(clear)
  return {
    clear,
    set(ms, task) {
      clear()
      if (scope.live()) waiting = setTimeout(task, ms)
    },
  }
}

export function every(scope: Scope, ms: number, task: () => void): void {
  const timer = setInterval(task, ms)
  scope.own(() => clearInterval(timer))
}
