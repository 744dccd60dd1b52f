/** A newer server may give other reasons why the card cannot be seen. */
export type GpuStatus = 'ok' | 'host_restriction' | 'unavailable'
export type StreamMode = 'direct_play' | 'direct_stream' | 'transcode'

export interface VideoFormat {
  width: number
  height: number
  codec: string
  hdr: 'none' | 'hdr10' | 'hlg' | 'dolby_vision'
  /** Only on what is delivered: the conversion runs on the video card. */
  hardware?: boolean
}

export interface ActiveStream {
  session_id: string
  title: string
  profile_name?: string
  device_name?: string
  mode: StreamMode
  source?: VideoFormat
  delivered?: VideoFormat
  /** The stream's share of the load. */
  gpu_pct?: number
  cpu_pct?: number
}

export interface RunningJob {
  id: string
  kind: 'prepare' | 'markers' | 'cleanup' | 'scan'
  title?: string
  progress_pct: number
}

/** What loads the server at this moment. */
export interface ResourcesNow {
  cpu_pct: number
  gpu_status: GpuStatus
  gpu: { busy_pct: number }[]
  ram_used_bytes: number
  ram_total_bytes: number
  net_rx_bytes_per_s: number
  net_tx_bytes_per_s: number
  streams: ActiveStream[]
  jobs: RunningJob[]
  /** The download client's activity. */
  downloads?: { active: number; rx_bytes_per_s: number }
}

export type HistoryMetric =
  'cpu_pct' | 'ram_used_bytes' | 'gpu_busy_pct' | 'net_rx_bytes_per_s' | 'net_tx_bytes_per_s' | 'streams' | 'transcodes'

export interface ResourceHistory {
  /** The points come oldest first. */
  series: { metric: HistoryMetric; points: { value: number }[] }[]
}

export interface TopRow {
  id: string
  name: string
  stream_s: number
  transcode_s: number
}

/** Who and what weighed most on one day. */
export interface TopDay {
  /** A date without a time zone. */
  day: string
  users: TopRow[]
  titles: TopRow[]
  jobs: TopRow[]
}
