// An IP camera for tests: `port file` serves the H.264 and AAC of an MP4 file as /camera, to "ada" with "s3cret" and
// to "bob" with "s3cret?#1". With a port in place of the file it passes on what is sent there at the moment, as H.264
// over RTP, and sound in μ-law at the port after the next.
#include <gst/rtsp-server/rtsp-server.h>

namespace {

char* pipeline(const char* input) {
    const guint64 port = g_ascii_strtoull(input, nullptr, 10);
    if (port == 0)
        return g_strdup_printf(
            "( filesrc location=%s ! qtdemux name=in in.video_0 ! queue ! rtph264pay name=pay0 pt=96 "
            "in.audio_0 ! queue ! rtpmp4gpay name=pay1 pt=97 )",
            input);
    return g_strdup_printf(
        "( udpsrc port=%d caps=\"application/x-rtp,media=video,encoding-name=H264,clock-rate=90000\" ! rtph264depay ! "
        "h264parse config-interval=-1 ! rtph264pay name=pay0 pt=96 udpsrc port=%d "
        "caps=\"application/x-rtp,media=audio,encoding-name=PCMU,clock-rate=8000\" ! rtppcmudepay ! rtppcmupay "
        "name=pay1 )",
        int(port), int(port) + 2);
}

} // namespace

int main(int count, char** arguments) {
    if (count != 3) return 2;
    gst_init(nullptr, nullptr);
    GstRTSPServer* server = gst_rtsp_server_new();
    gst_rtsp_server_set_address(server, "127.0.0.1");
    gst_rtsp_server_set_service(server, arguments[1]);
    GstRTSPMediaFactory* camera = gst_rtsp_media_factory_new();
    gst_rtsp_media_factory_set_launch(camera, pipeline(arguments[2]));
    gst_rtsp_media_factory_set_shared(camera, g_ascii_isdigit(*arguments[2])); // only one can listen to the ports
    gst_rtsp_media_factory_add_role(camera, "user", GST_RTSP_PERM_MEDIA_FACTORY_ACCESS, G_TYPE_BOOLEAN, TRUE,
                                    GST_RTSP_PERM_MEDIA_FACTORY_CONSTRUCT, G_TYPE_BOOLEAN, TRUE, nullptr);
    gst_rtsp_mount_points_add_factory(gst_rtsp_server_get_mount_points(server), "/camera", camera);
    GstRTSPAuth* login = gst_rtsp_auth_new();
    gst_rtsp_auth_set_supported_methods(login, GST_RTSP_AUTH_DIGEST);
    GstRTSPToken* user = gst_rtsp_token_new(GST_RTSP_TOKEN_MEDIA_FACTORY_ROLE, G_TYPE_STRING, "user", nullptr);
    gst_rtsp_auth_add_digest(login, "ada", "s3cret", user);
    gst_rtsp_auth_add_digest(login, "bob", "s3cret?#1", user);
    gst_rtsp_server_set_auth(server, login);
    if (gst_rtsp_server_attach(server, nullptr) == 0) return 1;
    g_main_loop_run(g_main_loop_new(nullptr, FALSE));
}
