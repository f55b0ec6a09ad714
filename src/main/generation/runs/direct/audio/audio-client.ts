/*
 * Turns a prompt into a saved audio file through whichever speech endpoint of the configured
 * service accepts it. runDirectModel settles the configuration and passes it to generateAudio,
 * which has callAudioModel sweep the candidate endpoints and payloads and then saves the accepted
 * answer. Failures in these steps are thrown, and runDirectModel words them for the user with the
 * rows of AUDIO_CLIENT.
 */
import { withoutAbsent } from '#shared/kit/values.ts'
import {
  type DirectClient,
  type DirectConfig,
  type DirectModelResult,
  type DirectOutcome,
  type DirectRunRequest,
  joinLines,
  NO_CHANNEL,
  requiredPrompt,
  runDirectModel,
  settingsOf,
  TIMED_OUT,
} from '../direct-run.ts'
import { saveGeneratedMedia } from '../saved-media.ts'
import { sweep } from '../sweep.ts'
import { audioEndpointCandidates, audioGenerationSettings, audioPayloadCandidates } from './audio-protocol.ts'
import { postAudio } from './audio-transport.ts'

/**
 * Rows are tried from the top and the first match wins. "No available channel for model voice-1
 * under group vip" also contains "voice", and gets the channel sentence only because that row
 * stands higher.
 */
const AUDIO_CLIENT: DirectClient = {
  capability: 'audio',
  noun: '音频',
  errorRows: [
    [TIMED_OUT, () => '音频接口超过 120 秒还没有返回文件。请稍后重试，或换一个音频模型。'],
    [
      NO_CHANNEL,
      (_text, model, group) =>
        `中转站没有找到 ${model} 的可用音频通道。当前分组：${group}。请在音频模型池里换一个已开通的音频模型，或检查中转站后台模型线路。`,
    ],
    [/API key/i, (text) => `音频模型 API Key 无效或没有权限。请检查模型广场里的本地 Key 是否正确。原始错误：${text}`],
    [
      /voice|音色/i,
      (text) => `音频模型不接受当前音色参数。请换一个音频模型，或等后续音色选择接入后再指定音色。原始错误：${text}`,
    ],
    [/Rate limit/i, (text) => `音频模型触发了速率限制，请稍后再试，或更换音频模型池里的其他通道。原始错误：${text}`],
  ],
}

async function callAudioModel(config: DirectConfig, request: DirectRunRequest) {
  const prompt = requiredPrompt(request, '请先输入音频提示词。')
  const settings = audioGenerationSettings(settingsOf(request))
  const accepted = await sweep({
    endpoints: audioEndpointCandidates(config.baseUrl),
    payloadsFor: (endpoint) => audioPayloadCandidates(config.model, prompt, endpoint, settings),
    send: (endpoint, payload) => postAudio(config, endpoint, payload),
    allNotFound: (endpoints) =>
      `音频生成接口没有打通：当前地址返回 404。已尝试 ${endpoints}。请确认这个中转站支持音频生成接口，或把接口地址填成正确的版本路径，例如 https://服务地址/v1。`,
    nothingTried: '音频生成接口没有返回结果。',
  })
  // The accepted payload may hold the prompt under input, text or prompt, so the text is handed on
  // separately for the diagnostic.
  return { ...accepted, prompt }
}

async function generateAudio(config: DirectConfig, request: DirectRunRequest): Promise<DirectOutcome> {
  const { model } = config
  const { endpoint, payload, answer, prompt } = await callAudioModel(config, request)
  const saved = saveGeneratedMedia('audio', answer, model, request)
  const title = `${model} 生成音频`
  // Generic payloads carry speed and voice at the top level, the MiniMax one inside voice_setting,
  // so the diagnostic looks in both places.
  return {
    mode: 'remote-audio-model',
    output: joinLines(`音频生成完成：${title}`, `模型：${model}`, `文件：${saved.path}`),
    assets: [{ id: `asset-generated-audio-${Date.now()}`, type: 'audio', title, ...saved }],
    diagnostic: withoutAbsent({
      endpoint,
      model,
      prompt,
      responseFormat: payload.response_format,
      speed: payload.speed ?? payload.voice_setting?.speed,
      voice: payload.voice ?? payload.voice_setting?.voice_id,
    }),
  }
}

export function runAudioGeneration(modelSettings: unknown, request: DirectRunRequest): Promise<DirectModelResult> {
  return runDirectModel(AUDIO_CLIENT, modelSettings, request, (config) => generateAudio(config, request))
}
